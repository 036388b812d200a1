/** Everything that is measured in the grid, in pixels of the page: painters, hits and tests read it here. */

export const COLUMN_HEADER_HEIGHT = 36;
export const ROW_HEIGHT = 32;
export const GROUP_HEIGHT = 36;
export const ADD_ROW_HEIGHT = 32;
export const SUMMARY_BAR_HEIGHT = 32;
/** The width of a row's header, with room for the grip and the box. */
export const ROW_HEADER_WIDTH = 64;
export const APPEND_COLUMN_WIDTH = 32;
/** How far each level of records below others is moved in. */
export const TREE_INDENT = 20;

export const SMALL_ICON = 16;
export const ICON = 18;

export const HEADER_PADDING = 8;
export const HEADER_MENU_GAP = 8;
export const CELL_PADDING = 8;
/** How far a cell's first line lies below its upper edge. */
export const TEXT_TOP = 6;
export const LINE_HEIGHT = 20;
/** How many lines high an active cell grows to show its text. */
export const GROWN_LINES = 8;

export const FILL_HANDLE_SIZE = 8;
export const FILL_HANDLE_HIT_SIZE = 16;
export const RESIZE_HIT_WIDTH = 10;
/** How far the place to drag reaches on both sides of the frozen edge. */
export const FREEZE_ZONE = 3;
/** How much of the width columns can be frozen; those beyond it scroll. */
export const FROZEN_SHARE = 0.6;

/** The greatest height that a browser scrolls is a little more. */
export const MAX_SCROLL_HEIGHT = 30_000_000;

/** The height of chips, faces and pictures in cells. */
export const CHIP_HEIGHT = 20;
export const CHIP_GAP = 4;
