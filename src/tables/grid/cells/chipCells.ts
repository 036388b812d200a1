/*
 * Shows choices, people and linked records as rows of chips. Each kind has one layout function,
 * and painting, measuring and pressing all go through it, so that they agree on where a chip
 * stands. A chip's index is the index of its item in the cell's data; the layout may stop early,
 * so there can be fewer chips than items. A press on the active cell becomes a preview, or an
 * update with the remaining items.
 */
import { CHIP_HEIGHT } from "../engine/sizes.ts";
import type {
  CanvasTheme,
  CellAction,
  CellChoice,
  CellPointer,
  GridCell,
  LinkCell,
  SelectCell,
  UserCell,
} from "../engine/types.ts";
import { colorFromSeed, initialsOf, resolvePublicAvatarUrl } from "#src/ui/avatar.tsx";
import { chipColorsInDark, chipColorsInLight } from "#src/ui/colors.ts";
import { type Chip, chipAt, layoutChips, removeSign, sizeOfChips } from "./chips.ts";
import { BLANK, type CellPlace, type CellRenderer, type CellRoom, fontsOf, pressing } from "./renderer.ts";
import { paintAvatar, paintBox } from "./shapes.ts";
import { paintClippedText } from "./text.ts";

type ChipCell = SelectCell | UserCell | LinkCell;

interface ChipRoom extends CellRoom {
  isActive: boolean;
}
type Layout<Cell> = (cell: Cell, room: ChipRoom) => Chip[];

// ---- Choices

const CHOICE = { padding: 7, lead: 0, least: 44 };

/**
 * The words come from displayData, while partAt takes items from data by the same index, so both
 * lists need the same order.
 */
const choiceChips: Layout<SelectCell> = (cell, room) =>
  layoutChips(fontsOf(room.theme).chip, cell.displayData, CHOICE, room, canRemove(cell, room));

export const selectRenderer: CellRenderer<SelectCell> = {
  type: "Select",
  needsHoverPositionWhenActive: true,
  ...sizesBy(choiceChips),
  draw(cell, place) {
    const { ctx, x, y, theme } = place;
    for (const [index, chip] of choiceChips(cell, place).entries()) {
      const name = cell.displayData[index]!;
      // A choice may be named like something each object inherits, such as "constructor"; hasOwn
      // keeps that from passing for an entry. A name without an entry gets the theme's colours.
      const choice = cell.choiceMap && Object.hasOwn(cell.choiceMap, name) ? cell.choiceMap[name] : undefined;
      const { backgroundColor, color } = choiceColours(choice, theme);
      paintBox(
        ctx,
        { x: x + chip.x, y: y + chip.y, width: chip.width, height: CHIP_HEIGHT },
        { fill: backgroundColor, radius: 4 },
      );
      paintLabel(place, chip, {
        text: name,
        fill: color,
        font: fontsOf(theme).chip,
      });
    }
  },
  checkRegion: choiceAt,
  // A preview goes to the cell's own onPreview and not to act. Without that handler, a press on a
  // chip goes on to the last branch and can open the list like a press beside it.
  onClick(cell, pointer, act) {
    const action = choiceAt(cell, pointer);
    if (action.type === "Preview" && cell.onPreview) cell.onPreview(action.data);
    else if (action.type === "Update") act(action);
    else if (pointer.isActive && !cell.readonly && cell.isEditingOnClick) act({ type: "ToggleEditing" });
  },
};

function choiceColours(choice: CellChoice | undefined, theme: CanvasTheme) {
  const { backgroundColor = theme.cellOptionBg, color = theme.cellOptionTextColor } = choice ?? {};
  const colors = { backgroundColor, color };
  // A choice without a background keeps its colours as they are; with one, both colours are
  // adapted to the page.
  if (!choice?.backgroundColor) return colors;
  return theme.themeKey === "light" ? chipColorsInLight(colors) : chipColorsInDark(colors);
}

function choiceAt(cell: SelectCell, pointer: CellPointer): CellAction {
  if (cell.readonly) return BLANK;
  return partAt(cell, pointer, choiceChips, (item) => (typeof item === "string" ? item : item.id));
}

// ---- People

/** How people look in cells. A face alone still tells who it is. */
const PERSON = { padding: 0, lead: CHIP_HEIGHT + 6, least: CHIP_HEIGHT };

/**
 * Names are measured in the cell font, and draw has to paint them in the same one, or the widths
 * no longer match.
 */
const peopleChips: Layout<UserCell> = (cell, room) => {
  const names = cell.data.map(({ name }) => name);
  return layoutChips(fontsOf(room.theme).cell, names, PERSON, room, canRemove(cell, room));
};

export const userRenderer: CellRenderer<UserCell> = {
  type: "User",
  needsHoverPositionWhenActive: true,
  ...sizesBy(peopleChips),
  draw(cell, place) {
    const { ctx, x, y, theme, imageManager } = place;
    const { cell: font, face } = fontsOf(theme);
    for (const [index, chip] of peopleChips(cell, place).entries()) {
      const person = cell.data[index]!;
      const { url, ...look } = faceOf(person);
      paintAvatar(
        ctx,
        { x: x + chip.x, y: y + chip.y, size: CHIP_HEIGHT },
        {
          ...look,
          picture: url ? imageManager.loadOrGetImage(url) : undefined,
          textColor: theme.avatarTextColor,
          font: face,
        },
      );
      paintLabel(place, chip, { text: person.name, fill: theme.cellTextColor, font });
    }
  },
  ...pressing((cell, pointer) => {
    // A press on a person's name or face does nothing; of what partAt finds, just the removal is
    // passed on.
    const action = cell.readonly ? BLANK : partAt(cell, pointer, peopleChips, ({ id }) => id);
    return action.type === "Update" ? action : BLANK;
  }),
};

type Person = UserCell["data"][number];
interface Face {
  url: string | undefined;
  letter: string;
  fill: string;
}
/**
 * Kept by the person object itself, so an entry goes when that object does. A person changed in
 * place would keep the old face; a new object gets a new one.
 */
const faces = new WeakMap<Person, Face>();

function faceOf(person: Person): Face {
  let face = faces.get(person);
  if (!face) {
    const { id, name, avatarUrl } = person;
    // Array.from splits by code points, so a letter made of two code units stays whole. The colour
    // follows the id, and the name where the id is empty.
    face = {
      url: resolvePublicAvatarUrl(avatarUrl),
      // two would not fit
      letter: Array.from(initialsOf(name))[0] ?? "",
      fill: colorFromSeed(id || name),
    };
    faces.set(person, face);
  }
  return face;
}

// ---- Linked records

const RECORD = { padding: 6, lead: 0, least: 44 };

/**
 * draw has to fall back to the id in the same way, because the chip's width is measured from this
 * text.
 */
const layoutLinkChips: Layout<LinkCell> = (cell, room) => {
  const titles = cell.data.map(({ id, title }) => title || id);
  // links are set in a list of records
  return layoutChips(fontsOf(room.theme).chip, titles, RECORD, room, false);
};

export const linkRenderer: CellRenderer<LinkCell> = {
  type: "Link",
  needsHoverWhenActive: true,
  needsHoverPositionWhenActive: true,
  ...sizesBy(layoutLinkChips),
  draw(cell, place) {
    const { ctx, x, y, theme } = place;
    for (const [index, chip] of layoutLinkChips(cell, place).entries()) {
      const { id, title } = cell.data[index]!;
      paintBox(
        ctx,
        { x: x + chip.x, y: y + chip.y, width: chip.width, height: CHIP_HEIGHT },
        { stroke: theme.scrollBarBg, radius: 4 },
      );
      paintLabel(place, chip, { text: title || id, fill: theme.cellTextColor, font: fontsOf(theme).chip });
    }
  },
  ...pressing((cell, pointer) => partAt(cell, pointer, layoutLinkChips, ({ id }) => id)),
};

// ---- What they share

const canRemove = (cell: GridCell, { isActive }: ChipRoom) => isActive && !cell.readonly;

/**
 * Called while the renderers above are being set up, which works because a function declaration is
 * hoisted; as a const down here it would throw on loading.
 */
function sizesBy<Cell extends ChipCell>(
  layout: Layout<Cell>,
): Required<Pick<CellRenderer<Cell>, "measure" | "contentWidth">> {
  return {
    // Measured as if active: with all lines, and with the room for the remove signs where the cell
    // can be edited.
    measure: (cell, room) => sizeOfChips(layout(cell, { ...room, isActive: true }), room),
    contentWidth(cell, room) {
      const last = layout(cell, { ...room, isActive: false }).at(-1);
      return last ? last.x + last.width : 0;
    },
  };
}

/** The words, and the sign that takes the chip away. */
function paintLabel(
  { ctx, x, y, spriteManager }: CellPlace,
  chip: Chip,
  look: { text: string; fill: string; font: string },
): void {
  // The layout gives 0 where a cut name would be too short to read; then a person shows as a face
  // alone.
  if (chip.labelWidth > 0) {
    paintClippedText(ctx, {
      ...look,
      x: x + chip.labelX,
      y: y + chip.y,
      maxWidth: chip.labelWidth,
      lineHeight: CHIP_HEIGHT,
    });
  }
  const sign = removeSign(chip);
  if (sign) spriteManager.drawSprite(ctx, { ...sign, x: x + sign.x, y: y + sign.y, color: look.fill });
}

/** The part of the active cell that is pressed: a chip shows what it names, its sign takes it away. */
function partAt<Cell extends ChipCell>(
  cell: Cell,
  { isActive, activeCellBound, hoverCellPosition: at, ...room }: CellPointer,
  layout: Layout<Cell>,
  idOf: (item: Cell["data"][number]) => string,
): CellAction {
  if (!isActive || !activeCellBound) return BLANK;
  // Chips are placed in the whole content, the pointer in the visible part: y 10 with 48 scrolled
  // away means 58.
  const part = chipAt(layout(cell, { ...room, isActive }), { x: at.x, y: at.y + activeCellBound.scrollTop });
  if (!part) return BLANK;
  if (!part.isRemoving) return { type: "Preview", data: idOf(cell.data[part.index]!) };
  // Compares the index and not the value, so an equal item elsewhere stays: taking the first from
  // a, b, a leaves b, a. The cell's own list isn't changed.
  const rest = cell.data.filter((_, index) => index !== part.index);
  return { type: "Update", data: rest.length > 0 ? rest : null };
}
