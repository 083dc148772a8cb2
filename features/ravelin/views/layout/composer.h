// Fills bands with the values of rows. A band is a strip of the layout, such as the detail, with items (layout.h).
// Filled for one row it is a stripe, and each of its items a piece.
//
// Composing may run scripts: global functions, and the event of a graph. Painting on the screen what it has made runs
// none, and needs neither the store nor its rows. On paper, graphs are only calculated when they are painted.
#pragma once
#include <functional>

#include "features/ravelin/views/layout/flow.h"
#include "platform/toolkit/look.h"

namespace kx::ravelin {

class Crosstab;

// One of a column's marks: its check box, or a radio button.
struct Option {
  Rect bounds;  // from the corner of its piece
  std::u16string label;
  bool on = false;
};

// An item as it is for one row. Its Role says what it shows: a column, a label, an element such as a line.
struct Piece : Role {
  Rect box;
  Look look;
  int32_t first_height = 0;  // the height that the box had before it grew, in whose middle a single line stands
  std::u16string text;
  std::shared_ptr<const draw::TextLayout> lines;  // of a text that wraps
  std::vector<Option> options;
  draw::ImageRef image;
  std::function<void(Canvas&, Rect)> drawing;  // paints a graph, a cross table or an object of another application
  std::shared_ptr<const Crosstab> table;       // null unless the drawing is that of a cross table
  bool number = false;                         // its text is never cut short, and read from the left in any language
  bool arrow = false;                          // on the screen: it has a list
  bool inactive = false;                       // on the screen: nobody can type in it
  bool right_to_left = false;                  // where its marks stand, and on which side it is cut short

  Rect inner() const;         // the part of the box for its text
  int32_t lines_top() const;  // where the first line of the text begins
  // The same for letters of any script: higher ones begin higher, and so stand level with the cells beside them.
  int32_t top_of_letters() const;
};

// Shows another text in the box as it is.
void replace_text(Piece&, std::u16string);

// A band as it is for one row. It points into the layout.
struct Stripe {
  const Band* band = nullptr;
  int32_t row = 0;
  int32_t height = 0;
  std::vector<Piece> pieces;
};

enum class Medium : bool { screen, paper };

// Composes the bands of a store for one medium, each for the row that is wanted.
class Composer {
 public:
  // `layout` is made anew unless it is that of the store's definition. `room` is the width of page or window.
  Composer(Store&, LayoutPtr& layout, Medium, int32_t room);

  const Layout& layout() const { return *layout_; }
  const Flow& flow() const { return flow_; }
  Calculator& calculator() { return calculator_; }

  Stripe compose(const Band& band, int32_t row) { return make(band, row, /*measuring=*/false); }
  Stripe compose(Spot spot) { return compose(flow_.band(spot), spot.row); }
  int32_t height(const Band&, int32_t row);
  int32_t height(Spot spot) {
    return last_.is(spot, calculator_.page) ? last_.stripe.height : height(flow_.band(spot), spot.row);
  }
  // The same, but remembered until another one is wanted, or the same on another page: so a long text that is cut isn't
  // laid out again for each question.
  const Stripe& composed(Spot);

 private:
  const std::unique_ptr<ui::look::OnPaper> on_paper_;  // the first member, since the others take their colours by it
  Stripe make(const Band&, int32_t row, bool measuring);
  std::optional<int32_t> own_height(const Band&, int32_t row) const;  // that a script or a person has given the row
  bool grows(const Item&) const;
  bool is_number(const Item&) const;  // whether the column or formula has numbers
  void stretch(Piece&) const;
  void set_look(Piece&, const Item&, const Attributes&) const;
  void fill(Piece&, const Item&, const Band&, Place);
  void fill_field(Piece&, const Item&, Place);
  void add_options(Piece&, const Value&) const;
  void add_drawing(Piece&, const Band&, int32_t row);
  void add_table(Piece&, const Band&, int32_t row);

  Store& store_;
  Calculator calculator_;
  const LayoutPtr layout_;
  const Flow flow_;
  const Medium medium_;
  const int32_t room_;
  const bool right_to_left_;
  struct {
    Spot spot;
    int32_t page = -1;  // -1: nothing is remembered
    Stripe stripe;
    bool is(Spot other, int32_t other_page) const { return spot == other && page == other_page; }
  } last_;
};

// Where a box lies for those who read from the right, in a page or window of that width. Within their boxes, numbers
// and the headings above them keep their side.
constexpr Rect mirrored(Rect r, int32_t width) { return {width - r.right(), r.y, r.width, r.height}; }

// The value that a field gets when its check box is put on or off.
Value check_value(const Field&, bool on);
bool is_checked(const Field&, const Value&);

// ---- Painting (painting.cpp)

// The part of a band that stands on one page, if it has no room on a single one. Of its texts these are the lines that
// end after `from`, but not after `to`: so texts beside each other are each parted between their own lines.
struct PagePart {
  int32_t from = 0;  // heights in pixels from the top of the band
  int32_t to = INT32_MAX;
  bool has(int32_t bottom) const { return bottom > from && bottom <= to; }
};

// What a painting shows besides the band itself.
struct Manner {
  Medium medium = Medium::screen;
  Color tint = draw::transparent;  // of a row that is current or selected
  const Block* pressed = nullptr;  // the button that is held down
  const Piece* edited = nullptr;   // the piece whose text an editor shows
  PagePart part;                   // on paper
};
// The band's ground fills `area`, which has the same origin as the boxes of the pieces.
void paint_stripe(Canvas&, const Layout&, const Stripe&, Rect area, const Manner&);
Color ground_of_edited(const Layout&, const Piece&);

// ---- Pages that end within a band (cutting.cpp)

// Where a page begins that goes on with the band from there: a little higher if there is a line that had no room.
int32_t top_of_part(const Stripe&, int32_t from);
// Where a page ends the band: the lowest place below `from`, but not below `limit`, that cuts no picture; `from` if
// nothing would stand there, or not all with which the band begins. `page` is the height of a whole page: a block of a
// cross table that would fit on one isn't cut, but left to the next page.
int32_t cut_between_lines(const Stripe&, int32_t from, int32_t limit, int32_t page);
int32_t cut_anywhere(const Stripe&, int32_t from, int32_t limit);  // if even an empty page has no such place
// How much of the band a page has to show at least if it begins the band.
int32_t beginning_of(const Stripe&, int32_t page);
// Where the band's last text, picture or frame ends. What lies below can be left out at the foot of a page.
int32_t end_of_content(const Stripe&);
// What a page repeats when it goes on within the band: the headings of cross tables.
Stripe repeated_at(const Stripe&, int32_t offset);

}  // namespace kx::ravelin
