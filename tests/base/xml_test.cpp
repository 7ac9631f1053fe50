#include "base/xml.h"

#include <gtest/gtest.h>

#include <functional>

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

// With a comment behind it, a document is left to the parser.
TEST(Xml, ReadsPlainDocumentsAsTheParserDoes) {
  const std::function<std::string(xml::Element)> tree = [&](xml::Element element) {
    std::string text = std::string(element.name()) + "{" + std::string(element.text());
    for (const auto& [name, value] : element.attributes()) {
      text.append("|").append(name).append("=").append(value);
    }
    for (const xml::Element child : element.children()) text += tree(child);
    return text + "}";
  };
  const auto read = [&](std::string_view text, std::string_view behind) -> std::string {
    try {
      return tree(xml::Document(text, "", behind).root());
    } catch (const Error&) {
      return "refused";
    }
  };
  for (const char* text :
       {"<r>\r\n <a>1</a >\n<b-1/></r>\n", "<r>é€ &amp;&lt;&gt;&quot;&apos; \r &#65;</r>",
        "<r a=\"é 1\" b=\"\"><x c='&amp;'/><y d=\"\t\"/></r>", "<r a=\"1\" a=\"2\"/>",
        "<r a=\"1\"b=\"2\"/>", "<r a=\"<\"/>", "<r>a]]>b</r>", "<r>a>b</r>", "<r>\xC3</r>",
        "<r>\xED\xA0\x80</r>", "<r>\uFFFF</r>", "<r>\x01</r>", "<r><a></r></a>", "<r/>x",
        "<r/><r/>", "<r", "<1/>", "<a:b/>"}) {
    EXPECT_EQ(read(text, ""), read(text, "<!-- -->")) << text;
  }
  std::string many;
  for (int k = 0; k < 40; ++k) many += " a" + std::to_string(k) + "=\"1\"";
  for (const std::string& text : {"<r" + many + "/>", "<r" + many + many + "/>"}) {
    EXPECT_EQ(read(text, ""), read(text, "<!-- -->")) << text;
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
