import type { IconSpriteCache } from "../cells/icons.ts";
import type { CellImageCache } from "../cells/images.ts";
import type { LinearRows } from "./linearRows.ts";
import type { GridGeometry, GridInputState, GridProps, HitRegionKind } from "./types.ts";

/** All that one frame is painted from. */
export interface GridFrameInputs
  extends
    GridInputState,
    Pick<LinearRows, "getLinearRow" | "real2RowIndex">,
    Pick<
      GridProps,
      | "theme"
      | "columns"
      | "getCellContent"
      | "getRowTreeData"
      | "groupCollection"
      | "rowControls"
      | "rowIndexVisible"
      | "isMultiSelectionEnable"
      | "isColumnAppendEnable"
      | "isColumnHeaderMenuVisible"
      | "isColumnResizable"
      | "columnStatistics"
      | "rowCountLabel"
      | "commentCountMap"
      | "collaborators"
      | "searchHits"
      | "searchCursor"
      | "prefillingRowIndexes"
      | "onInsertSubRecord"
    > {
  coordInstance: GridGeometry;
  /** The height of the whole grid, with the summary below the rows. */
  height: number;
  /** The rows; those without a record are on their way. */
  rows: Pick<GridProps["rows"], "idAt" | "indexOf">;
  isFillEnabled: boolean;
  imageManager: CellImageCache;
  spriteManager: IconSpriteCache;
  texts: GridTexts;
}

/** What the grid says by itself, in the person's language. */
export interface GridTexts {
  /** The words that show under the pointer, below a column without a summary. */
  summary: string;
  /** The text of the line that adds a record. */
  addRow: string;
}

/** Parts of the grid over which the pointer's row counts as hovered. */
export const HOVER_REGION_KINDS: ReadonlySet<HitRegionKind> = new Set<HitRegionKind>([
  "Cell",
  "ActiveCell",
  "CellValue",
  "CommentCount",
  "FillHandler",
  "RowHeader",
  "RowHeaderCheckbox",
  "RowHeaderDragHandler",
  "RowHeaderExpandHandler",
  "RowTreeExpandHandler",
  "RowTreeAddSubRecord",
]);
