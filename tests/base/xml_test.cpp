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

TEST(Xml, GivesEachElementItsAttributes) {
  const xml::Document document("<r a='1'><x b='&lt;2' c=''>text</x><y/><z d='4'/></r>");
  const auto attributes = [&](const char* name) {
    std::string all;
    for (const auto& [key, value] : document.root().child(name).attributes()) {
      all += std::string(key) + "=" + std::string(value) + ";";
    }
    return all;
  };
  EXPECT_EQ(attributes("x"), "b=<2;c=;");
  EXPECT_EQ(attributes("y"), "");
  EXPECT_EQ(attributes("z"), "d=4;");
  EXPECT_EQ(attributes("missing"), "");
  EXPECT_EQ(document.root().child("x").text(), "text");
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
