#include "base/xml.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

TEST(Xml, KeepsNamesOrderAndTheTextBeforeTheFirstChild) {
  const xml::Document document("<r>a&amp;<!-- -->b<x>1</x>tail<y/><x>2</x></r>");
  const xml::Element root = document.root();
  EXPECT_EQ(root.text(), "a&b");
  std::string names;
  for (const xml::Element child : root.children()) names += child.name();
  EXPECT_EQ(names, "xyx");
  EXPECT_EQ(root.child("x").text(), "1");
  EXPECT_FALSE(root.child("z"));
  EXPECT_EQ(root.child("z").child("x").text(), "");
}

TEST(Xml, RefusesWhatIsNotWellFormed) {
  for (const char* text :
       {"", "<r>", "<r><a></r></a>", "<r/><r/>", "<r>&nothing;</r>", "<r>\x01</r>"}) {
    EXPECT_THROW(xml::Document{text}, Error) << text;
  }
}

TEST(Xml, DepthCostsNoStack) {
  constexpr int levels = 300000;
  std::string text;
  for (int k = 0; k < levels; ++k) text += "<a>";
  for (int k = 0; k < levels; ++k) text += "</a>";
  const xml::Document document(text);
  EXPECT_TRUE(document.root().child("a"));
}

TEST(Xml, EscapesMarkupAndLineEnds) {
  EXPECT_EQ(xml::escape("a<b> & \"é\"\r\nend\n"), "a&lt;b&gt; &amp; \"é\"  end ");
  EXPECT_EQ(xml::escape("a\uFFFFb\uFFFD"), "a\uFFFDb\uFFFD");
}

}  // namespace
