import { CHIP_HEIGHT } from "../engine/sizes.ts";
import type { CellAction, CellPointer, GridCell, LinkCell, SelectCell, UserCell } from "../engine/types.ts";
import { colorFromSeed, initialsOf, resolvePublicAvatarUrl } from "#src/ui/avatar.tsx";
import { type Chip, chipAt, chipFont, layoutChips, removeSign, sizeOfChips } from "./chips.ts";
import { BLANK, cellFont, type CellRenderer, type CellRoom, pressing, type TextContext } from "./renderer.ts";
import { paintAvatar, paintBox } from "./shapes.ts";
import { createCanvasFontContext, paintClippedText } from "./text.ts";

type ChipCell = SelectCell | UserCell | LinkCell;

interface Room {
  width: number;
  height: number;
  isActive: boolean;
}

// ---- Choices

const CHOICE = { padding: 7, lead: 0 };

const choiceChips = (ctx: TextContext, cell: SelectCell, room: Room) =>
  layoutChips(ctx, cell.displayData, CHOICE, { ...room, canRemove: canRemove(cell, room) });

export const selectRenderer: CellRenderer<SelectCell> = {
  type: "Select",
  needsHoverPositionWhenActive: true,
  measure(cell, room) {
    room.ctx.font = chipFont(room.theme);
    return sizeOfChips(choiceChips(room.ctx, cell, { ...room, isActive: true }), room);
  },
  contentWidth: (cell, room) =>
    endOf(room, chipFont, () => choiceChips(room.ctx, cell, { ...room, isActive: false })),
  draw(cell, place) {
    const { ctx, x, y, theme, spriteManager } = place;
    if (cell.displayData.length === 0) return;
    const { font } = ctx;
    ctx.font = chipFont(theme);
    for (const [index, chip] of choiceChips(ctx, cell, place).entries()) {
      const name = cell.displayData[index]!;
      const choice = cell.choiceMap && Object.hasOwn(cell.choiceMap, name) ? cell.choiceMap[name] : undefined;
      const color = choice?.color ?? theme.cellOptionTextColor;
      paintBox(
        ctx,
        { x: x + chip.x, y: y + chip.y, width: chip.width, height: CHIP_HEIGHT },
        { fill: choice?.backgroundColor ?? theme.cellOptionBg, radius: 4 },
      );
      paintLabel(ctx, name, chip, place, color);
      if (chip.removeX !== null)
        spriteManager.drawSprite(ctx, removeSign({ ...chip, removeX: x + chip.removeX }, y, color));
    }
    ctx.font = font;
  },
  checkRegion: choiceAt,
  onClick(cell, pointer, act) {
    const action = choiceAt(cell, pointer);
    if (action.type === "Preview" && cell.onPreview) cell.onPreview(action.data);
    else if (action.type === "Update") act(action);
    else if (pointer.isActive && !cell.readonly && cell.isEditingOnClick) act({ type: "ToggleEditing" });
  },
};

function choiceAt(cell: SelectCell, pointer: CellPointer): CellAction {
  if (cell.readonly) return BLANK;
  return partAt(cell, pointer, choiceChips, chipFont(pointer.theme), (item) =>
    typeof item === "string" ? item : item.id,
  );
}

// ---- People

const PERSON = { padding: 0, lead: CHIP_HEIGHT + 6 };

const peopleChips = (ctx: TextContext, cell: UserCell, room: Room) =>
  layoutChips(
    ctx,
    cell.data.map(({ name }) => name),
    PERSON,
    { ...room, canRemove: canRemove(cell, room) },
  );

export const userRenderer: CellRenderer<UserCell> = {
  type: "User",
  needsHoverPositionWhenActive: true,
  measure(cell, room) {
    room.ctx.font = cellFont(room.theme);
    return sizeOfChips(peopleChips(room.ctx, cell, { ...room, isActive: true }), room);
  },
  contentWidth: (cell, room) =>
    endOf(room, cellFont, () => peopleChips(room.ctx, cell, { ...room, isActive: false })),
  draw(cell, place) {
    const { ctx, x, y, theme, spriteManager, imageManager } = place;
    for (const [index, chip] of peopleChips(ctx, cell, place).entries()) {
      const { id, name, avatarUrl } = cell.data[index]!;
      const url = resolvePublicAvatarUrl(avatarUrl);
      paintAvatar(
        ctx,
        { x: x + chip.x, y: y + chip.y, size: CHIP_HEIGHT },
        {
          picture: url ? imageManager.loadOrGetImage(url) : undefined,
          fill: colorFromSeed(id || name),
          // two would not fit
          letter: Array.from(initialsOf(name))[0] ?? "",
          textColor: theme.avatarTextColor,
          font: `600 10px ${theme.fontFamily}`,
        },
      );
      paintLabel(ctx, name, chip, place, theme.cellTextColor);
      if (chip.removeX !== null)
        spriteManager.drawSprite(
          ctx,
          removeSign({ ...chip, removeX: x + chip.removeX }, y, theme.iconFgCommon),
        );
    }
  },
  ...pressing((cell, pointer) => {
    const action = cell.readonly
      ? BLANK
      : partAt(cell, pointer, peopleChips, cellFont(pointer.theme), ({ id }) => id);
    return action.type === "Update" ? action : BLANK;
  }),
};

// ---- Linked records

const RECORD = { padding: 6, lead: 0 };

export const layoutLinkChips = (ctx: TextContext, cell: LinkCell, room: Room) =>
  layoutChips(
    ctx,
    cell.data.map(({ id, title }) => title || id),
    RECORD,
    // links are set in a list of records
    { ...room, canRemove: false },
  );

export const linkRenderer: CellRenderer<LinkCell> = {
  type: "Link",
  needsHoverWhenActive: true,
  needsHoverPositionWhenActive: true,
  measure(cell, room) {
    room.ctx.font = chipFont(room.theme);
    return sizeOfChips(layoutLinkChips(room.ctx, cell, { ...room, isActive: true }), room);
  },
  contentWidth: (cell, room) =>
    endOf(room, chipFont, () => layoutLinkChips(room.ctx, cell, { ...room, isActive: false })),
  draw(cell, place) {
    const { ctx, x, y, theme } = place;
    if (cell.data.length === 0) return;
    const { font } = ctx;
    ctx.font = chipFont(theme);
    for (const [index, chip] of layoutLinkChips(ctx, cell, place).entries()) {
      const { id, title } = cell.data[index]!;
      paintBox(
        ctx,
        { x: x + chip.x, y: y + chip.y, width: chip.width, height: CHIP_HEIGHT },
        { stroke: theme.scrollBarBg, radius: 4 },
      );
      paintLabel(ctx, title || id, chip, place, theme.cellTextColor);
    }
    ctx.font = font;
  },
  ...pressing((cell, pointer) =>
    partAt(cell, pointer, layoutLinkChips, chipFont(pointer.theme), ({ id }) => id),
  ),
};

// ---- What they share

function endOf(
  { ctx, theme }: CellRoom,
  font: (theme: CellRoom["theme"]) => string,
  layout: () => Chip[],
): number {
  const before = ctx.font;
  ctx.font = font(theme);
  const last = layout().at(-1);
  ctx.font = before;
  return last ? last.x + last.width : 0;
}

const canRemove = (cell: GridCell, { isActive }: Room) => isActive && !cell.readonly;

function paintLabel(
  ctx: CanvasRenderingContext2D,
  text: string,
  { y, labelX, labelWidth }: Chip,
  cell: { x: number; y: number },
  fill: string,
): void {
  paintClippedText(ctx, {
    text,
    x: cell.x + labelX,
    y: cell.y + y,
    maxWidth: labelWidth,
    lineHeight: CHIP_HEIGHT,
    fill,
  });
}

/** Of the active cell: a press on a chip shows what it names, one on its sign takes it away. */
function partAt<Cell extends ChipCell>(
  cell: Cell,
  { isActive, activeCellBound, hoverCellPosition: at, width, height }: CellPointer,
  layout: (ctx: TextContext, cell: Cell, room: Room) => Chip[],
  font: string,
  idOf: (item: Cell["data"][number]) => string,
): CellAction {
  const ctx = isActive && activeCellBound ? createCanvasFontContext(font) : null;
  if (!ctx || !activeCellBound) return BLANK;
  const part = chipAt(layout(ctx, cell, { width, height, isActive }), {
    x: at.x,
    y: at.y + activeCellBound.scrollTop,
  });
  if (!part) return BLANK;
  if (!part.isRemoving) return { type: "Preview", data: idOf(cell.data[part.index]!) };
  const rest = cell.data.filter((_, index) => index !== part.index);
  return { type: "Update", data: rest.length > 0 ? rest : null };
}
