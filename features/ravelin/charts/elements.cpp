// Painting GRAPH elements, whose look comes from their attributes, and pictures of elements for scripts.
#include "features/ravelin/charts/elements.h"

#include "features/ravelin/charts/crosstab.h"
#include "features/ravelin/charts/scene.h"
#include "features/ravelin/expression/expression.h"
#include "platform/draw/font_names.h"
#include "platform/toolkit/look.h"

namespace kx::ravelin {
namespace {

class Attributes final : public Properties {
 public:
  explicit Attributes(const GraphElement& e) : e_(e) {}

  double number(Text path) override {
    constexpr double transparent = 0x20FFFFFF;
    // Without a colour of its own, the graph lies on its band.
    if (path == u"backcolor" && !e_.block.find(path)) return transparent;
    return e_.block.number(path);
  }
  std::u16string text(Text path) override { return std::u16string(e_.block.text(path)); }
  Datum moment(Text path) override {
    const Datum written(e_.block.text(path));
    if (const std::optional<Datum> moment = written.as(type_datetime)) return *moment;
    return written.as(type_time).value_or(Datum());
  }
  draw::Font font(const std::u16string& part) override {  // sizes are points, with either sign
    return {.face = text(part + u"facename"),
            .height = float(std::min(std::abs(number(part + u"textsize")), 1000.) * 96 / 72),
            .weight = int16_t(std::clamp(number(part + u"weight"), 0., 1000.)),
            .italic = number(part + u"italic") != 0,
            .underline = number(part + u"underline") != 0};
  }
  Display display(Text path) override {
    const Setting* const setting = e_.block.find(path);
    if (!setting || !setting->expression) return {};
    return display_by(e_.store, setting->expression);
  }

 private:
  const GraphElement& e_;
};

Scene scene_of(const GraphElement& e, const GraphModel& model, draw::Size size) {
  Attributes attributes(e);
  GraphLook look(attributes, size, e.font, e.ink);
  look.for_paper = e.for_paper;
  return compose(model, look, size);
}

// An element for the functions of scripts, which need neither a window nor pages.
class ElementPicture final : public GraphPicture {
 public:
  ElementPicture(Store& store, const Block& block)
      : store_(store.shared_from_this()), definition_(store.hold_definition()), block_(block) {}

  GraphHit at_pointer() override {
    const std::shared_ptr<View> view = store_->view();
    if (!view) return {};
    const std::optional<View::GraphSpot> spot = view->graph_at_pointer(block_);
    if (!spot) return {};
    const GraphElement e = element({spot->first_row, spot->last_row}, /*for_paper=*/false);
    const draw::Size size{spot->width, spot->height};
    if (block_.kind == Kind::crosstab) return Crosstab(e, model_of(e), size.width, size.width).at({spot->x, spot->y});
    return scene_of(e, *model_of(e), size).at({spot->x + .5, spot->y + .5});
  }

  std::vector<uint8_t> png() override {
    std::vector<uint8_t> bytes;
    with_picture(/*for_paper=*/false, [&](draw::Size size, const auto& paint) {
      bytes = png_of(size, [&](draw::Canvas& canvas) {
        canvas.fill({0, 0, size.width, size.height}, Color::hex(0xFFFFFF));
        paint(canvas);
      });
    });
    return bytes;
  }

  std::u16string save_pdf(const std::string& path) override {
    std::u16string error;
    with_picture(/*for_paper=*/true, [&](draw::Size size, const auto& paint) { error = write_pdf(path, size, paint); });
    return error;
  }

 private:
  GraphElement element(std::pair<int32_t, int32_t> rows, bool for_paper) const {
    const draw::Font usual = draw::read_font(definition_->root().text(u"font"), {});
    return {*store_,
            block_,
            rows.first,
            rows.second,
            draw::read_font(block_.text(u"font"), usual),
            ui::look::script_color(int32_t(block_.number(u"ink"))),
            for_paper};
  }

  // A width or height in pixels.
  int32_t side(Text path, int32_t usual) const {
    const double given = block_.number(path) * definition_->pixels_per_unit();
    if (!(given > 0)) return usual;  // also without a number
    return int32_t(std::clamp(given, 1., 19'000.));
  }

  // Calls `use` with the size of the picture and a function that paints it.
  void with_picture(bool for_paper, const auto& use) const {
    const GraphElement e = element(current_rows_of(*store_, block_), for_paper);
    const int32_t width = side(u"width", 400);
    if (block_.kind != Kind::crosstab) {
      const draw::Size size{width, side(u"height", 250)};
      return use(size, [&](draw::Canvas& canvas) { paint_graph_element(canvas, {0, 0, size.width, size.height}, e); });
    }
    const Crosstab table(e, model_of(e), width, block_.number(u"width") > 0 ? width : 4'000);
    use(table.size(), [&](draw::Canvas& canvas) {
      table.paint(canvas, {0, 0, table.size().width, table.size().height});
    });
  }

  const StorePtr store_;
  const DefinitionPtr definition_;
  const Block& block_;
};

}  // namespace

ModelPtr model_of(const GraphElement& e) {
  return element_model(e.store, e.block, e.first_row, e.last_row, e.for_paper ? Announce::now : Announce::later);
}

void paint_graph_element(draw::Canvas& canvas, Rect area, const GraphElement& e) {
  const StorePtr store = e.store.shared_from_this();
  const DefinitionPtr definition = store->hold_definition();
  const ModelPtr model = model_of(e);
  if (area.empty()) return;
  const Scene scene = scene_of(e, *model, area.size());
  const draw::Canvas::Within within(canvas, area);
  scene.paint(canvas);
}

extern "C" GraphPicture* kx_element_picture(Store& store, const Block& element) {
  return new ElementPicture(store, element);
}

}  // namespace kx::ravelin
