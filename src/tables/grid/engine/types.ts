/** The words that painting and input share. Lengths are pixels of the page, measured from the grid's upper left corner. */

// ---- Rows

/**
 * Data rows are counted from 0 among the records that show; linear rows among all that is drawn: group headers, data
 * rows and the lines that add one.
 */
export type LinearRow =
  | {
      kind: "Row";
      /** The number that shows beside the row; begins anew in each group. */
      displayIndex: number;
      realIndex: number;
    }
  | {
      kind: "Group";
      /** The group's path. */
      id: string;
      depth: number;
      value: unknown;
      /** The index of the first data row behind this one. */
      realIndex: number;
      isCollapsed: boolean;
      count?: number;
      loadedCount?: number;
      countLabel?: string;
    }
  | {
      kind: "Append";
      /** The value of the group above. */
      value: unknown;
      /** The index of the last data row above; -1 without one. */
      realIndex: number;
      groupPath?: string;
      groupValues?: Readonly<Record<string, unknown>>;
    };

/** What the host says of the rows, in their order. */
export type GroupPoint =
  | {
      type: "Group";
      id: string;
      depth: number;
      value: unknown;
      isCollapsed: boolean;
      count?: number;
      loadedCount?: number;
      countLabel?: string;
    }
  /** So many data rows of a group. */
  | { type: "Row"; count: number }
  | { type: "Append"; groupPath?: string; groupValues?: Readonly<Record<string, unknown>> };

export interface RowTreeData {
  /** How deep the record hangs; 0 for those below nothing. */
  treeDepth: number;
  treeHasChildren: boolean;
  treeExpanded: boolean;
  rootDisplayIndex?: number;
}

// ---- Columns and cells

export interface CanvasColumn {
  /** The id of the field. */
  id: string;
  name: string;
  width: number;
  icon: string;
  hasMenu?: boolean;
  readonly?: boolean;
  isPrimary?: boolean;
  description?: string;
  statisticLabel?: { showAlways: boolean; label: string };
  customTheme?: Partial<CanvasTheme>;
}

interface CellBase {
  /** The cell's id: record and field, with a hyphen between. */
  id?: string;
  readonly?: boolean;
  hidden?: boolean;
  locked?: boolean;
}

export interface TextCell extends CellBase {
  type: "Text";
  data: string;
  displayData: string;
  /** Whether the text is edited in several lines. */
  isWrap?: boolean;
  /** Whether the text is an address: a press on its words opens it, while the cell is active. */
  isLink?: boolean;
}

export interface NumberCell extends CellBase {
  type: "Number";
  data: number | null;
  displayData: string | readonly string[];
  showAs?: { type: "Ring" | "Bar"; color: string; maxValue: number; showValue?: boolean };
  contentAlign?: "left" | "right";
}

export interface BooleanCell extends CellBase {
  type: "Boolean";
  data: boolean | readonly boolean[];
  isMultiple?: boolean;
  contentAlign?: "left" | "center" | "right";
}

export interface RatingCell extends CellBase {
  type: "Rating";
  data: number;
  icon: string;
  color?: string;
  max: number;
}

export interface SelectCell extends CellBase {
  type: "Select";
  data: readonly (string | { id: string })[];
  displayData: readonly string[];
  choiceMap?: Readonly<Record<string, CellChoice>>;
  isMultiple?: boolean;
  isEditingOnClick?: boolean;
  onPreview?(id: string): void;
}

export interface CellChoice {
  id: string;
  name: string;
  color?: string;
  backgroundColor?: string;
}

export interface UserCell extends CellBase {
  type: "User";
  data: readonly { id: string; name: string; avatarUrl?: string }[];
  displayData: string;
}

export interface LinkCell extends CellBase {
  type: "Link";
  data: readonly { id: string; title?: string }[];
  displayData: string;
  onExpand?(): void;
}

export interface AttachmentCell extends CellBase {
  type: "Attachment";
  data: readonly CellAttachment[];
}

export interface CellAttachment {
  id: string;
  url: string;
  name: string;
  mimeType: string;
  uploading?: boolean;
  uploadStatus?: string;
  uploadProgress?: number;
  resolveUrl?(): Promise<string>;
}

export interface ChartCell extends CellBase {
  type: "Chart";
  data: readonly number[];
  displayData?: readonly string[];
  chartType?: "Line" | "Bar";
  color?: string;
}

export type GridCell =
  | TextCell
  | NumberCell
  | BooleanCell
  | RatingCell
  | SelectCell
  | UserCell
  | LinkCell
  | AttachmentCell
  | ChartCell;
export type CellKind = GridCell["type"];

/** A cell's place: its column, then its data row. */
export type CellAddress = readonly [column: number, row: number];
export type IndexRange = readonly [start: number, end: number];

export interface GroupCollection {
  groupColumns: readonly Pick<CanvasColumn, "id" | "name" | "width" | "icon">[];
  getGroupCell(value: unknown, depth: number): GridCell;
}

// ---- Sizes and places

export interface GridGeometry {
  /** The number of linear rows. */
  rowCount: number;
  /** The number of data rows, also of those in folded groups. */
  pureRowCount: number;
  columnCount: number;
  rowHeight: number;
  /** Height of the header: where the first row begins. */
  rowInitSize: number;
  /** Width of the row headers: where the first column begins. */
  columnInitSize: number;
  freezeColumnCount: number;
  /** The right edge of what doesn't scroll sideways. */
  freezeRegionWidth: number;
  /** The size of header and rows, without the summary below them. */
  containerWidth: number;
  containerHeight: number;
  totalWidth: number;
  totalHeight: number;

  getRowHeight(linearIndex: number): number;
  getRowOffset(linearIndex: number): number;
  getRowStartIndex(y: number): number;
  getColumnWidth(column: number): number;
  getColumnOffset(column: number): number;
  getColumnStartIndex(x: number): number;
  /** Where the column stands on the screen. */
  getColumnRelativeOffset(column: number, scrollLeft: number): number;
}

export interface ScrollState {
  scrollLeft: number;
  scrollTop: number;
  isScrolling: boolean;
}

/** Linear rows and columns in sight, ends included. */
export interface VisibleRegion {
  startRowIndex: number;
  stopRowIndex: number;
  startColumnIndex: number;
  stopColumnIndex: number;
}

export interface ActiveCellBound {
  columnIndex: number;
  rowIndex: number;
  width: number;
  /** The active cell's height, grown to its content, up to a limit. */
  height: number;
  totalHeight: number;
  scrollTop: number;
  scrollEnable: boolean;
}

// ---- Selection and pointer

export type SelectionKind = "None" | "Cells" | "Rows" | "Columns";

export interface SelectionValue {
  readonly type: SelectionKind;
  /**
   * The chosen ranges. Of cells two addresses, the one where it began first; of rows and columns pairs from … to, ends
   * included.
   */
  readonly ranges: readonly (readonly [number, number])[];
}

export type HitRegionKind =
  | "Cell"
  | "ActiveCell"
  | "AppendRow"
  | "AppendColumn"
  | "ColumnHeader"
  | "ColumnHeaderMenu"
  | "ColumnDescription"
  | "ColumnResizeHandler"
  | "ColumnFreezeHandler"
  | "ColumnStatistic"
  | "GroupStatistic"
  | "RowCountLabel"
  | "RowHeader"
  | "RowHeaderCheckbox"
  | "RowHeaderDragHandler"
  | "RowHeaderExpandHandler"
  | "RowTreeExpandHandler"
  | "RowTreeAddSubRecord"
  | "RowGroupHeader"
  | "RowGroupControl"
  | "AllCheckbox"
  | "FillHandler"
  | "CommentCount"
  | "CellValue"
  | "Blank";

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type HitRegion = { type: HitRegionKind; rowIndex?: number; columnIndex?: number } & Box;

export interface MouseState {
  type: HitRegionKind;
  /** The linear row under the pointer; -1 is the header, minus infinity above the grid. */
  rowIndex: number;
  /** -1 are the row headers, -2 is "add column", minus infinity left of the grid. */
  columnIndex: number;
  x: number;
  y: number;
  isOutOfBounds: boolean;
}

export type DragKind = "None" | "Rows" | "Columns";

export interface DragState {
  type: DragKind;
  ranges: readonly IndexRange[];
  /** How far the pointer is from the leading edge. */
  delta: number;
  isDragging: boolean;
}

export interface ColumnResizeState {
  x: number;
  /** The column that is resized; -1 when none is. */
  columnIndex: number;
  width: number;
}

export interface ColumnFreezeState {
  sourceIndex: number;
  targetIndex: number;
  isFreezing: boolean;
}

export type SelectableSetting = "All" | "Row" | "Column" | "Cell" | "None";
export type DraggableSetting = "None" | "Row" | "Column" | "All";

export interface RowControl {
  type: "Checkbox" | "Drag" | "Expand";
  icon?: string;
}

// ---- Look

export interface CanvasTheme {
  themeKey: "light" | "dark";
  fontFamily: string;
  fontWeight: number;
  headerFontWeight: number;
  fontSizeXXS: number;
  fontSizeXS: number;
  fontSizeSM: number;
  fontSizeMD: number;
  fontSizeLG: number;
  iconSizeXS: number;
  iconSizeSM: number;
  iconFgCommon: string;
  iconFgSelected: string;
  iconBgSelected: string;
  iconFgHighlight: string;
  staticWhite: string;
  cellBg: string;
  cellBgHovered: string;
  cellBgSelected: string;
  cellBgLoading: string;
  cellLineColor: string;
  cellLineColorActived: string;
  cellTextColor: string;
  cellTextColorHighlight: string;
  cellOptionBg: string;
  cellOptionBgHighlight: string;
  cellOptionTextColor: string;
  groupHeaderBgPrimary: string;
  groupHeaderBgSecondary: string;
  groupHeaderBgTertiary: string;
  columnHeaderBg: string;
  columnHeaderBgHovered: string;
  columnHeaderBgSelected: string;
  columnHeaderNameColor: string;
  columnResizeHandlerBg: string;
  columnDraggingPlaceholderBg: string;
  columnStatisticBgHovered: string;
  rowHeaderTextColor: string;
  appendRowBg: string;
  appendRowBgHovered: string;
  avatarBg: string;
  avatarTextColor: string;
  scrollBarBg: string;
  interactionLineColorCommon: string;
  interactionLineColorHighlight: string;
  searchCursorBg: string;
  searchTargetIndexBg: string;
  commentCountBg: string;
  commentCountTextColor: string;
}

// ---- The grid as its host sees it

/** The engine, without any React: it is told what changed, and paints the next frame. */
export interface GridHandle {
  /** Sets all properties. What isn't among them has gone, such as a right. */
  set(props: GridProps): void;
  /** Paints anew, as cells of these records have other values. */
  changed(recordIds: ReadonlySet<string>): void;
  reveal(recordId: string, fieldId?: string): void;
  /** Leaves the active cell, so that none takes what is typed. */
  leave(): void;
  /** Opens the editor of the active cell. */
  edit(): void;
  focus(): void;
  end(): void;
}

export interface GridProps extends GridEvents {
  theme: CanvasTheme;
  columns: readonly CanvasColumn[];
  rows: GridRows;
  /** The table's groups; null for data rows alone, with one line at the end that adds another. */
  groupPoints: readonly GroupPoint[] | null;
  groupCollection: GroupCollection | null;
  rowHeight: number;
  freezeColumnCount: number;
  getCellContent(cell: CellAddress): GridCell;
  getRowTreeData?: ((row: number) => RowTreeData | undefined) | undefined;

  rowControls: readonly RowControl[];
  rowIndexVisible: boolean;
  selectable: SelectableSetting;
  draggable: DraggableSetting;
  isMultiSelectionEnable: boolean;
  isRowAppendEnable: boolean;
  isColumnAppendEnable: boolean;
  isColumnResizable: boolean;
  isColumnFreezable: boolean;
  isColumnHeaderMenuVisible: boolean;

  /** The figures below the rows by column id, then, for each group, by its path. Null: no summary. */
  columnStatistics: ColumnStatistics | null;
  rowCountLabel?: string;
  /** The numbers of comments by record id. */
  commentCountMap: Readonly<Record<string, number>>;
  collaborators: readonly GridCollaborator[];
  /** Cells in which the search was found, by their ids, and the one that it stands at. */
  searchHits: ReadonlySet<string>;
  searchCursor: CellAddress | null;
  /** Data rows that aren't records yet. */
  prefillingRowIndexes: ReadonlySet<number>;
  cellErrors: readonly CellError[];

  /** Cells that somebody else is filling: an agent, an import. */
  cellLoadings?: readonly CellAddress[];
  columnLoadings?: readonly ColumnLoading[];

  /** How a cell is edited; null for what can't be. Without it, as its kind of cell says. */
  getCellEditor?: ((cell: CellAddress) => CellEditor | null) | undefined;
  /** The place where the person was when they left the table. */
  initialPlace?: {
    scrollLeft: number;
    scrollTop: number;
    activeCell: { recordId: string; fieldId: string } | null;
  };
  /** The draft row, which the person can leave or take back. */
  prefilling?: PrefillingRow | null;
}

interface ColumnLoading {
  index: number;
  /** How much is done, from 0 to 1. */
  progress: number;
  onCancel(): void;
}

export interface PrefillingRow {
  /** Whether the new row is being sent. */
  isLoading: boolean;
  onCancel(): void;
  /** A press elsewhere. */
  onClickOutside(): void;
}

/** `base` comes back with the new value: what the cell held when the editor opened. */
export type CellEditor = { base: unknown } & (
  | {
      /** Gives what was typed, trimmed; an empty text empties the cell. */
      kind: "text";
      text: string;
      isMultiline?: boolean;
      align?: "left" | "right";
    }
  /** Gives the value to store, or null. */
  | { kind: "date"; value: string | null; formatting?: { date?: string; time?: string; timeZone?: string } }
  /** Gives a list of choices' values, or null. */
  | {
      kind: "select";
      value: readonly string[];
      choices: readonly { value: string; label: string; color?: string }[];
      isMultiple: boolean;
      /** Whether other words than the choices' become one. */
      mayAddChoices?: boolean;
    }
  /** Gives a list of ids, or null. */
  | {
      kind: "user";
      value: readonly string[];
      isMultiple: boolean;
      members: readonly { id: string; name: string; email?: string; avatarUrl?: string | null }[];
    }
  /** Ticked and rated where they stand, by press and key. Gives the cell's new data. */
  | { kind: "boolean"; value: boolean }
  | { kind: "rating"; value: number; max: number }
  /** Editors of links and files: what opens is the host's. */
  | {
      kind: "open";
      /** `typed`: what somebody has begun to write there. */
      open(typed?: string): void;
    }
);

/** A table's `ViewRows` is one. */
interface GridRows {
  readonly count: number;
  idAt(row: number): string | undefined;
  indexOf(id: string): number | undefined;
  want(from: number, to: number): void;
}

export interface ColumnStatistics {
  total: Readonly<Record<string, string>>;
  groups?: Readonly<Record<string, Readonly<Record<string, string>>>>;
}

interface GridCollaborator {
  clientId: number;
  name: string;
  color: string;
  /** The cell where the person is: record and field, with a hyphen between. */
  cellId: string;
  isEditing: boolean;
}

export interface CellError {
  recordId: string;
  fieldId: string;
  errorMsg: string;
  /** What the person wrote there, which can be copied from behind the sign. */
  typed?: string;
  onRetry?(): void;
  onDismiss?(): void;
}

/** What the person did. A missing one does nothing. */
interface GridEvents {
  onRowAppend?(at: {
    rowIndex?: number;
    groupPath: string | null;
    groupValues?: Readonly<Record<string, unknown>>;
  }): void;
  /** Enter has saved a cell of the last row. Answers whether the person writes on in a new one below. */
  onWriteBelow?(column: number): boolean;
  onColumnAppend?(box: Box): void;
  onRowExpand?(row: number): void;
  onTreeToggle?(row: number): void;
  onInsertSubRecord?(row: number): void;
  onCommentCountClick?(row: number): void;
  onHeaderMenuClick?(column: number, box: Box): void;
  onHeaderCellDoubleClick?(column: number, box: Box): void;
  onColumnStatisticClick?(column: number, box: Box, groupPath?: string): void;
  /** A press changed the cell, or its editor was left. `base`: what it held when the editor opened. */
  onCellDataChange?(cell: CellAddress, value: unknown, base: unknown): void;
  /** Whether the person has removed a record themselves: then they go on beside the place. */
  hasRemoved?(recordId: string): boolean;
  /** The same for a cell whose row or column went away while it was written. */
  onHiddenCellChange?(change: { recordId: string; fieldId: string; value: unknown; base: unknown }): void;
  /** The pointer holds a row, an edge or a corner of the selection: what it does there counts from these rows. */
  onPressed?(isPressed: boolean): void;
  onGroupToggle?(path: string): void;
  onReadonlyCellOpen?(cell: CellAddress): void;
  /** A press on what the cell names: an address, or the id of a file, a record, a person. */
  onCellPreview?(cell: CellAddress, id: string): void;
  onRegionHover?(region: HitRegion | null, cell: CellAddress): void;
  onColumnsDrop?(columns: readonly number[], dropIndex: number): void;
  onRowsDrop?(
    rows: readonly number[],
    target: { index: number; dropMode: "before" | "inside" | "after"; targetRowIndex?: number },
  ): void;
  /** Called while a column's edge is held, and once more when it is let go. */
  onColumnWidthChange?(column: number, width: number, isDone: boolean): void;
  onFreezeCountChange?(count: number): void;
  onScrolled?(place: { scrollLeft: number; scrollTop: number }): void;
  onSelectionChanged?(selection: SelectionValue): void;
  onActiveCellChanged?(cell: CellAddress | null): void;
  onEditingChanged?(cell: CellAddress | null): void;
  onGroupHeaderMenu?(at: { x: number; y: number }): void;
  onGridContextMenu?(selection: SelectionValue, at: { x: number; y: number }): void;
  /**
   * Called to fill cells: `source` goes from the upper left to the lower right corner, `targetRow` is the row up or
   * down to which it was drawn.
   */
  onFill?(source: readonly [CellAddress, CellAddress], targetRow: number): void;
  onCopy?(selection: SelectionValue, event: ClipboardEvent): void;
  onCut?(selection: SelectionValue, event: ClipboardEvent): void;
  onPaste?(selection: SelectionValue, event: ClipboardEvent): void;
  /** Whether what is carried over a cell may be dropped there. */
  mayDrop?(cell: CellAddress, carried: DataTransfer): boolean;
  onDrop?(cell: CellAddress, carried: DataTransfer): void;
  /** Called with the cells to empty, at Backspace or Delete. */
  onClear?(selection: SelectionValue): void;
}

// ---- What the person is doing

/** What the person does in the grid. Input keeps it, painting reads it. */
export interface GridInputState {
  readonly scrollState: ScrollState;
  readonly mouseState: MouseState;
  /** The pointer's place within the hovered cell, for renderers that ask for it. */
  readonly hoverCellPosition: { x: number; y: number } | null;
  readonly activeCell: CellAddress | null;
  readonly activeCellBound: ActiveCellBound | null;
  readonly isEditing: boolean;
  readonly selection: SelectionValue;
  readonly isSelecting: boolean;
  readonly isFilling: boolean;
  readonly isInteracting: boolean;
  readonly dragState: DragState;
  readonly columnResizeState: ColumnResizeState;
  readonly hoveredColumnResizeIndex: number;
  readonly columnFreezeState: ColumnFreezeState;
}

/** What lies under the pointer within a cell, and what a press there does. */
export type CellAction =
  | { type: "Blank" }
  /** The cell's new data. */
  | { type: "Update"; data: unknown }
  | { type: "Preview"; data: string }
  | { type: "ToggleEditing" }
  | { type: "Hover"; data: Box };

export interface CellPointer {
  width: number;
  height: number;
  theme: CanvasTheme;
  isActive: boolean;
  activeCellBound: ActiveCellBound | null;
  hoverCellPosition: { x: number; y: number };
}

/** The half of a cell's renderer that answers the pointer. */
export interface CellPointerHandling<Cell extends GridCell = GridCell> {
  needsHover?: boolean;
  needsHoverPosition?: boolean;
  needsHoverWhenActive?: boolean;
  needsHoverPositionWhenActive?: boolean;
  checkRegion?(cell: Cell, pointer: CellPointer): CellAction;
  onClick?(cell: Cell, pointer: CellPointer, act: (action: CellAction) => void): void;
}
