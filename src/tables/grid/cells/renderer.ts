import type { CanvasTheme, CellAction, CellPointer, CellPointerHandling, GridCell } from "../engine/types.ts";
import type { IconSpriteCache } from "./icons.ts";
import type { CellImageCache } from "./images.ts";

/** How cells of one kind look, and what a press on a part of them does. */
export interface CellRenderer<Cell extends GridCell = GridCell> extends CellPointerHandling<Cell> {
  type: Cell["type"];
  /** How much room the active cell takes. Without it, as much as the others. */
  measure?(cell: Cell, room: CellRoom): CellSize;
  /** How far its content reaches to the right, for what stands behind it. */
  contentWidth?(cell: Cell, room: CellRoom): number;
  draw(cell: Cell, place: CellPlace): void;
}

export interface CellRoom {
  theme: CanvasTheme;
  width: number;
  height: number;
}

export interface CellSize {
  width: number;
  /** The cell's height, grown to the content, up to a limit. */
  height: number;
  /** The height of all the content. */
  totalHeight: number;
}

export interface CellPlace {
  ctx: CanvasRenderingContext2D;
  x: number;
  y: number;
  width: number;
  height: number;
  theme: CanvasTheme;
  isActive: boolean;
  /** The pointer's place from the cell's upper left corner, behind any indent. */
  hoverCellPosition: { x: number; y: number } | null;
  imageManager: CellImageCache;
  spriteManager: IconSpriteCache;
}

export const BLANK: CellAction = { type: "Blank" };

/** The behaviour of cells where a press does what the pointer promises. */
export function pressing<Cell extends GridCell>(
  checkRegion: (cell: Cell, pointer: CellPointer) => CellAction,
): Required<Pick<CellPointerHandling<Cell>, "checkRegion" | "onClick">> {
  return {
    checkRegion,
    onClick(cell, pointer, act) {
      const action = checkRegion(cell, pointer);
      if (action.type !== "Blank") act(action);
    },
  };
}

export interface GridFonts {
  cell: string;
  /** The font of chips, and of what stands below the rows. */
  chip: string;
  /** The small font, for the numbers of rows and of comments. */
  small: string;
  header: string;
  /** People: the letter on their colour, their name at a cell. */
  face: string;
}

export function fontsOf(theme: CanvasTheme): GridFonts {
  let fonts = known.get(theme);
  if (!fonts) {
    const { fontFamily: family, fontWeight: weight, headerFontWeight, fontSizeXS: size, fontSizeSM } = theme;
    fonts = {
      cell: `${weight} ${fontSizeSM}px ${family}`,
      chip: `${weight} ${size}px ${family}`,
      small: `${weight} ${size - 1}px ${family}`,
      header: `${headerFontWeight} ${size}px ${family}`,
      face: `600 10px ${family}`,
    };
    known.set(theme, fonts);
  }
  return fonts;
}
const known = new WeakMap<CanvasTheme, GridFonts>();
