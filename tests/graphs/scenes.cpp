// Every type of graph on awkward data. Each case also leaves a sheet of all types in pictures/, for people.
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {
namespace {

using Chosen = std::map<std::u16string, double>;

// As a control begins, but for what is chosen.
struct Given final : Properties {
  Chosen chosen;
  double number(Text path) override {
    if (const auto found = chosen.find(std::u16string(path)); found != chosen.end()) return found->second;
    if (path == u"values.majorgridline" || path.ends_with(u"originline")) return 0;
    if (path.ends_with(u"primaryline")) return path.starts_with(u"values") ? 5 : 0;
    if (path.ends_with(u"line") || path.ends_with(u"lines") || path.ends_with(u"frame")) return 5;
    if (path.ends_with(u"autoscale") || path.ends_with(u"alignment")) return 1;
    return path.ends_with(u"backcolor") ? 0xFFFFFF : path == u"spacing" ? -1 : 0;
  }
  std::u16string text(Text path) override {
    return path == u"title" ? u"Sales by quarter" : path.ends_with(u".label") && number(u"labelled") ? u"A label" : u"";
  }
  Datum moment(Text) override { return {}; }
  draw::Font font(const std::u16string&) override { return {}; }
  Display display(Text) override { return {}; }
};

struct Case {
  const char* name;
  int series, categories;
  std::function<Datum(int series, int category)> value;
  std::function<Datum(int)> category = [](int c) { return Datum(Text(format_text(u"Q%d", c + 1))); };
  Chosen chosen = {{u"legend", 4}};
};

Scene scene_of(const Case& c, int type, draw::Size size = {340, 230}) {
  GraphModel model;
  model.configure({graph_type(type)});
  for (int s = 0; s < c.series; ++s) {
    model.add_series(
        Datum(Text(s < 3 ? std::array{u"North", u"South", u"West"}[size_t(s)] : format_text(u"Region %d", s))));
    for (int i = 0; i < c.categories; ++i) model.add_value(size_t(s), c.value(s, i), c.category(i));
  }
  Given given;
  given.chosen = c.chosen;
  given.chosen[u"graphtype"] = type;
  return compose(model, GraphLook(given, size, {}, Color::hex(0x1F242B)), size);
}

Datum sales(int s, int c) { return 42. + c * 9 - s * 12 + (c == 2 && !s ? -12 : 0); }
Datum day(int n) { return Datum::on_scale(60000 + n, type_date); }

const Case cases[] = {
    {"usual", 3, 4, sales},
    {"empty", 0, 0, sales},
    {"one", 1, 1, sales},
    {"negative", 2, 6, [](int s, int c) { return c == 4 && s ? Datum() : Datum((c - 2.3) * (s ? -700 : 1200)); }},
    {"many",
     2,
     200,
     [](int s, int c) { return 50 + 40 * std::sin(c / 15. + s); },
     [](int c) { return Datum(Text(format_text(u"Customer %d", c + 1))); },
     {}},
    {"crowded",
     30,
     12,
     [](int s, int c) { return (s * 7 + c * 13) % 17 / 1000.; },
     [](int c) { return day(c * 30); },
     {{u"legend", 2}}},
    {"dates", 1, 5, [](int, int c) { return day(c * c * 20); }, [](int c) { return c * 1e6; }},
    {"dressed",
     3,
     4,
     [](int s, int c) { return std::pow(4., c + s); },
     [](int c) { return Datum(Text(format_text(u"Quarter number %d", c))); },
     {{u"legend", 3},
      {u"labelled", 1},
      {u"rotation", -30},
      {u"elevation", 25},
      {u"perspective", 40},
      {u"values.scaletype", 1},
      {u"values.frame", 0},
      {u"values.majortic", 2},
      {u"values.minorgridline", 0},
      {u"values.shadebackedge", 1},
      {u"category.droplines", 2}}},
};

// By sampling, so that it doesn't repeat the scene's own reckoning.
bool overlap(const Caption& a, const Caption& b) {
  const Outline corners = a.outline();
  const Scene only_b{.area = {}, .captions = {b}};
  for (double u = .05; u < 1; u += .1)
    for (double v = .1; v < 1; v += .2)
      if (only_b.at(corners[0] + (corners[1] - corners[0]) * u + (corners[3] - corners[0]) * v).part !=
          GraphPart::itself)
        return true;
  return false;
}

TEST(Graphs, LabelsKeepApartAndAllStaysInThePicture) {
  std::filesystem::create_directories(KX_PICTURES);
  for (const Case& c : cases) {
    draw::Surface sheet({4 * 344, 4 * 234});
    for (int type = 1; type <= 16; ++type) {
      SCOPED_TRACE(std::string(c.name) + ", type " + std::to_string(type));
      const Scene scene = scene_of(c, type);
      for (size_t i = 0; i < scene.captions.size(); ++i)
        for (size_t k = 0; k < i; ++k)
          ASSERT_FALSE(overlap(scene.captions[i], scene.captions[k])) << to_utf8(scene.captions[i].text);
      for (const Shape& shape : scene.shapes)
        for (const ScenePoint p : shape.points)
          ASSERT_TRUE(p.x >= 0 && p.x <= 340 && p.y >= 0 && p.y <= 230) << p.x << ' ' << p.y;
      EXPECT_GT(scene.captions.size(), c.series ? 1u : 0u);
      draw::Canvas canvas = sheet.canvas();
      canvas.translate((type - 1) % 4 * 344, (type - 1) / 4 * 234);
      scene.paint(canvas);
    }
    sheet.write_png(std::string(KX_PICTURES "/graphs-") + c.name + ".png");
  }
}

TEST(Graphs, BarsAndSlicesAreInProportion) {
  const Case c{"", 2, 4, [](int s, int i) { return (i + 1) * (s ? -10. : 25.); }};
  using enum GraphType;
  for (const GraphType type :
       {bar, column, stacked_bar, stacked_column, bar_3d, column_3d, stacked_column_3d, block_3d, pie}) {
    std::map<std::pair<int, int>, double> areas;  // a bar's front comes last
    for (const Shape& shape : scene_of(c, int(type), {1500, 1500}).shapes)
      if (shape.hit.part == GraphPart::data)
        areas[{shape.hit.series - 1, shape.hit.point - 1}] = std::abs(signed_area(shape.points));
    ASSERT_EQ(areas.size(), type == pie ? 4u : 8u);
    for (const auto& [at, area] : areas)
      EXPECT_NEAR(area / areas.at({0, 3}), std::abs(c.value(at.first, at.second).number) / 100, .01) << int(type);
  }
}

TEST(Graphs, AnySettingsAndValuesGiveAPicture) {
  std::mt19937 random(1);
  const double odd[] = {0, 1, -1, 2, 3, 7, 90, 450, 1e-320, 1e-9, 1e15, 1e15 + 2, 32767, -32768, 1.7e308, -1.7e308};
  const auto any = [&] { return odd[random() % std::size(odd)]; };
  draw::Surface surface({200, 200});
  for (int round = 0; round < 1500; ++round) {
    const uint16_t type =
        std::array<uint16_t, 5>{type_double, type_double, type_date, type_time, type_datetime}[random() % 5];
    const auto datum = [&] {
      return type == type_double
                 ? Datum(any())
                 : Datum::on_scale(double(random() % 3'000'000) / double(1 + random() % 999) - 600, type);
    };
    Case c{"", int(random() % 3), int(random() % 4), [&](int, int) { return datum(); }, [&](int) { return datum(); },
           {}};
    for (const char16_t* path :
         {u"legend", u"spacing", u"overlappercent", u"elevation", u"rotation", u"perspective", u"depth", u"labelled"})
      c.chosen[path] = any();
    for (const std::u16string axis : {u"values.", u"category."})
      for (const char16_t* field : {u"autoscale", u"minimumvalue", u"maximumvalue", u"roundto", u"roundtounit",
                                    u"majordivisions", u"minordivisions", u"minortic", u"scaletype", u"scalevalue",
                                    u"displayeverynlabels", u"dispattr.escapement"})
        if (random() % 2) c.chosen[axis + field] = any();
    const Scene scene = scene_of(c, round % 16 + 1, {int(random() % 200), int(random() % 200)});
    for (const Shape& shape : scene.shapes)
      for (const ScenePoint p : shape.points) ASSERT_LT(std::abs(p.x) + std::abs(p.y), 1e4) << round;
    draw::Canvas canvas = surface.canvas();
    scene.paint(canvas);
  }
}

}  // namespace
}  // namespace kx::ravelin
