import type { StoreApi } from "zustand";
import type { BulkAnswer, RecordRefusal, UndoAnswer, ViewRecordsMetadata } from "#protocol/api/table.ts";
import type {
  CellValue,
  SortRule,
  TableField,
  TableInfo,
  TableRecord,
  TableView,
  ViewRules,
} from "#protocol/tables/model.ts";

/** An open table as all its views see it. Each stands once in a window, whoever shows it. */
export interface TableSession {
  readonly tableId: string;
  /** The document through which the person may read the table. */
  readonly parentDocumentId: string | null;
  readonly store: StoreApi<TableState>;
  readonly records: RecordCache;
  readonly pending: PendingChanges;
  /** "pane", or the id of the document's block that shows the table. */
  surface(id: string): TableSurface;
  /** The person's own last change. */
  undo(): Promise<UndoAnswer>;
  redo(): Promise<UndoAnswer>;
  /** Something was changed by a request of its own, which undo takes back, too. */
  noteStep(): void;
  /**
   * Has the next undo do this, unless something is changed before: the server never knew of what was dropped here. Null
   * when it is back already.
   */
  holdStep(bringBack: (() => void) | null): void;
  /** Tries at once to reach the others in the table again. */
  reconnect(): void;
  /** Reads the whole table anew. What isn't saved yet stays. */
  rebuild(): Promise<void>;
}

export interface TableState {
  /** "refused": the person may not read it. "kept": nobody answers, and what this computer has of it shows. */
  status: "loading" | "ready" | "kept" | "refused" | "gone" | "failed";
  /** Set when the table went to the trash while it was open: then it is "gone", and what showed stays in sight. */
  trashed: { mayRestore: boolean } | null;
  /** Whether others' changes arrive at once. */
  isOnline: boolean;
  /** The version of the records; every write raises it. */
  version: number;
  table: TableInfo | null;
  /** The table's fields in their order, without those that are being deleted. */
  fields: readonly TableField[];
  views: readonly TableView[];
  rights: TableRights;
  people: readonly PeerCursor[];
  undo: { canUndo: boolean; canRedo: boolean; isBusy: boolean };
}

/** What the person may change. */
export interface TableRights {
  records: boolean;
  fields: boolean;
  views: boolean;
  /** Why not everything. */
  reason: "archived" | "viewer" | null;
}

/** Somebody else who has the table open. */
export interface PeerCursor {
  /** The person's window: they may have the table open in several. */
  clientId: number;
  userId: string;
  name: string;
  avatarUrl: string | null;
  color: string;
  recordId: string | null;
  fieldId: string | null;
  isEditing: boolean;
}

/** Where this person is in the table, as others see it. */
export type OwnPlace = Pick<PeerCursor, "recordId" | "fieldId" | "isEditing">;

/** One place that shows a table: its pane, or a block in a document. */
export interface TableSurface {
  readonly id: string;
  readonly session: TableSession;
  readonly store: StoreApi<SurfaceState>;
  /** The rows of all views but boards and calendars. */
  readonly rows: ViewRows;
  readonly board: ViewBoard;
  readonly calendar: ViewCalendar;
  /** What the grid remembers while nobody sees it. */
  readonly memory: SurfaceMemory;
}

export interface SurfaceState {
  viewId: string | null;
  /** What the person has set and not saved into the view. */
  draft: ViewDraft | null;
  /** The person's own query and layout of this view, while it is switched on. */
  personal: PersonalView | null;
  search: TableSearch | null;
  /** Paths of groups (`groupPath`) whose rows don't show. */
  folded: readonly string[];
  /** Records whose sub-records show. */
  openRows: ReadonlySet<string>;
  status: "loading" | "ready" | "failed";
}

export type ViewDraft = Partial<ViewRules>;

export interface PersonalView extends Partial<ViewRules> {
  layout?: Partial<Pick<TableView, "visible_fields" | "field_order" | "column_meta" | "config">>;
}

export interface TableSearch {
  text: string;
  /** The field to search in; null for all of them. */
  fieldId: string | null;
  /** Whether only rows show in which the words were found. */
  hidesOthers: boolean;
}

export interface SurfaceMemory {
  scrollTop: number;
  scrollLeft: number;
  activeCell: { recordId: string; fieldId: string } | null;
  /** First and last of each stretch that is chosen as a whole. */
  selectedRows: readonly (readonly [number, number])[];
  /** Links that have led to a record or a view here. */
  followed: Set<string>;
}

/** The records that this window knows, with what was changed here on top. */
export interface RecordCache {
  /** A record by its id; the same object until one of its cells changes. */
  get(id: string): TableRecord | undefined;
  /** Tells which records have changed or gone. */
  subscribe(listener: (ids: ReadonlySet<string>) => void): () => void;
}

/** Which record stands in which row. Rows are counted from 0, among those that show. */
export interface ViewRows {
  readonly count: number;
  /** Whether the rows are those that are asked for by now. */
  readonly isAnswered: boolean;
  /** The view's groups; null when it has none. */
  readonly groups: GroupNodes | null;
  /** How records hang below each other; null when they don't. */
  readonly tree: TreeData | null;
  /** The id of a row's record; nothing for one that is on its way. */
  idAt(row: number): string | undefined;
  indexOf(id: string): number | undefined;
  /** Asks for what is missing between these rows, both included. */
  want(from: number, to: number): void;
  /**
   * Where a record stands, also when it was never read. Opens the groups and rows that hide it; null: not in this view.
   */
  find(id: string): Promise<number | null>;
  /** The ids of the rows between two places, both included. */
  idsBetween(from: number, to: number): Promise<string[]>;
  /** Has nothing move while somebody edits a cell or drags rows, until the returned function is called. */
  hold(): () => void;
  /** Tells that other records stand in some rows. */
  subscribe(listener: () => void): () => void;
}

export interface GroupNodes {
  fields: readonly SortRule[];
  /** The groups, each before those within it. */
  nodes: readonly GroupRow[];
}

export interface GroupRow {
  /** The group's name, as in `folded`. */
  path: string;
  /** How deep the group lies; 0 for the outermost. */
  depth: number;
  value: CellValue | null;
  /** The values of this group and those around it, by field id: what a record gets that is made here. */
  values: Readonly<Record<string, CellValue | null>>;
  /** The number of all records in the group, shown or not. */
  count: number;
  isFolded: boolean;
  /** Whether a group around this one is folded. */
  isHidden: boolean;
  /** The row where the group begins, and how many of its records show. */
  firstRow: number;
  rowCount: number;
}

export interface TreeData {
  /** Where a record hangs; nothing for one whose row is on its way. */
  placeOf(id: string): TreeRow | undefined;
  /** How many records match, also below those that are closed. */
  recordCount: number;
}

export interface TreeRow {
  /** How deep the record hangs; 0 for those below nothing. */
  depth: number;
  hasChildren: boolean;
  isOpen: boolean;
  parentId: string | null;
  /** Counted from 1 among those of its group that hang below nothing. */
  rootNumber: number;
}

/** The columns of a board. */
export interface ViewBoard {
  /** The field by whose values cards stand in columns. */
  readonly fieldId: string | null;
  /** The columns; undefined until they were read; the same list until something changes. */
  readonly columns: readonly KanbanColumn[] | undefined;
  /** Reads further cards of a column. */
  more(key: string): void;
  /** Has nothing else move while somebody carries a card, until the returned function is called. */
  hold(): () => void;
  subscribe(listener: () => void): () => void;
}

export interface KanbanColumn {
  /** The column's key, which names it among the others. */
  key: string;
  /** What the cards' cells hold. */
  value: CellValue | null;
  /** The column's name; empty for the cards without a value. */
  label: string;
  color: string | null;
  /** The number of all cards, also of those that weren't read. */
  count: number;
  ids: readonly string[];
}

/** The records of a calendar's view that have days in what shows. */
export interface ViewCalendar {
  /** The calendar's records; undefined until they were read; the same until something changes. */
  readonly content: CalendarContent | undefined;
  /** Which days show, such as "2027-01-01,2027-01-31". */
  see(range: string): void;
  subscribe(listener: () => void): () => void;
}

export interface CalendarContent {
  ids: readonly string[];
  range: string;
  /** How many records there are; more than `ids` where there are thousands. */
  total: number;
  metadata: ViewRecordsMetadata;
}

// ---- What was changed here

/** What the person did and the server hasn't taken yet. */
export interface PendingChanges {
  /** How many changes would be lost with the window. */
  readonly count: number;
  /** Why a cell wasn't taken; it shows its old value. */
  problems(): readonly CellProblem[];
  isNew(recordId: string): boolean;
  /** A new row in which nobody has typed yet: it goes when it is left. */
  isBlank(recordId: string): boolean;
  /** Whether a record was removed in this window, also long ago, unless something was undone since. */
  wasRemoved(recordId: string): boolean;
  subscribe(listener: () => void): () => void;
}

export interface CellProblem {
  recordId: string;
  fieldId: string;
  message: string;
  /** What the person had typed. */
  value: CellValue | null;
  retry(): void;
  dismiss(): void;
}

/** Such as the form of a record, whose fields are saved together. */
export interface UnsavedWork {
  /** Saves the work. Fails when something stays unsaved. */
  save(): Promise<void>;
  discard(): void;
}

/** Words that the person had written into a cell, and that aren't there. */
export interface LostCell {
  recordId: string;
  fieldId: string;
  value: CellValue | null;
}

export interface CellEdit {
  recordId: string;
  fieldId: string;
  /** The cell's new value; null empties it. */
  value: CellValue | null;
  /** The cell as it was when the person began: somebody else's word since then is told as a conflict. */
  base?: CellValue | null;
}

export interface NewRecord {
  /** The new record's id, made by the page (`newId`). */
  id: string;
  fields: Readonly<Record<string, CellValue | null>>;
}

/** Where new or moved records go; at the end without one. */
export interface RecordPlace {
  anchorId?: string;
  position?: "before" | "after";
  /** The values of the group in which the records are made, by field id. */
  groupValues?: Readonly<Record<string, CellValue | null>>;
}

export interface ChangeAnswer {
  records: readonly TableRecord[];
  refused: readonly RecordRefusal[];
  conflicts: BulkAnswer["conflicts"];
}
