// The text of a pipeline: read, refused with its place, and written again.
#include <gtest/gtest.h>

#include "features/pipeline/source.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

const std::u16string whole =
    u"PIPELINE(source_connect=a~(1~,2~),destination_connect=,type=replace,commit=-1,errors=0,keyname=\"k~\"~~\","
    u"attributes=yes)\r\n"
    u"SOURCE(name=\"item\",COLUMN(type=long,name=\"id\",dbtype=\"integer\",key=yes,nulls_allowed=no)\r\n"
    u" COLUMN(type=decimal,name=\"a~~b\",dbtype=\"decimal(10,2)\",nulls_allowed=yes))\r\n"
    u"RETRIEVE(statement=\"select ~\"id~\", ~~1 from item\",arguments((low,Number),(at,Datatime array)))\r\n"
    u"DESTINATION(name=\"~\"New Item~\"\",COLUMN(type=int,name=\"id\",dbtype=\"int2\",nulls_allowed=no,"
    u"initial_value=\"0\",default_value=\"(1)\"))\r\n"
    u"BLOB(source_table=\"item\",keylist=\"id\",SOURCE_COLUMN(type=blob,name=\"p\",dbtype=\"blob\")\r\n"
    u" DESTINATION_COLUMN(type=blob,name=\"q\",dbtype=\"bytea\"))\r\n";

std::u16string with(std::u16string_view old, std::u16string_view replacement) {
  return std::u16string(whole).replace(whole.find(old), old.size(), replacement);
}

TEST(PipelineSyntax, WritesWhatItHasRead) {
  const Definition d = read_definition(whole + u"anything");
  EXPECT_EQ(d.source_connect, u"a(1,2)");
  EXPECT_EQ(d.statement, u"select \"id\", ~1 from item");
  EXPECT_EQ(d.parameters[1].code(), 6);
  EXPECT_EQ(to_utf8(write_definition(d).value()), to_utf8(whole));
  EXPECT_EQ(write_definition(read_definition(with(u"type=replace,commit=-1", u" TYPE =\"Replace  \", commit=-1x"))),
            whole);
  EXPECT_EQ(read_definition(with(u"commit=-1", u"commit=")).commit, 0);
  EXPECT_EQ(read_definition(with(u"-1", std::u16string(40, u'7'))).commit, 100);
}

TEST(PipelineSyntax, SaysWhereATextIsWrong) {
  std::u16string many;
  for (size_t i = 0; i < most_columns - 1; i++) many += u"COLUMN(type=long) ";
  const std::tuple<std::u16string, uint32_t, uint32_t> cases[] = {{with(u"SOURCE(", u"source("), 2, 1},
                                                                  {with(u"type=replace", u"type=copy"), 1, 61},
                                                                  {with(u"type=decimal", u"type=cash"), 3, 14},
                                                                  {with(u"\r\n COLUMN", u",COLUMN"), 2, 89},
                                                                  {with(u"\r\n COLUMN", u"\n\tCOLUMN"), 3, 1},
                                                                  {with(u"(low,", u"(low, "), 4, 66},
                                                                  {with(u"\"int2\"", u""), 5, 66},
                                                                  {whole.substr(0, whole.size() - 8), 7, 47},
                                                                  {with(u" COLUMN", many + u"\nCOLUMN"), 4, 74}};
  for (const auto& [text, line, column] : cases) {
    try {
      read_definition(text);
      ADD_FAILURE() << to_utf8(text);
    } catch (const SyntaxError& error) {
      EXPECT_EQ(std::pair(error.line, error.column), std::pair(line, column)) << to_utf8(error.reason);
      EXPECT_EQ(error.too_many_columns, text.size() > 5000);
    }
  }
}

}  // namespace
}  // namespace kx::pipeline
