import type { ResourceRole } from "../api/resource.ts";
import type { FieldType } from "./fieldTypes.ts";
import type { ValidationRules } from "./rules.ts";
import type { DayWriting } from "./writtenDays.ts";

/** What smart tables consist of, as backend, pages and shared documents say it to each other. */

export interface TableInfo {
  id: string;
  organization_id: string;
  /** The table's space; null in somebody's Drive, and for those who may not see the workspace. */
  space_id: string | null;
  space_name: string;
  owner_id: string;
  name: string;
  icon: string;
  description: string;
  is_archived: boolean;
  /** Whether the table lies in the trash, where only who may restore it still reads it. */
  is_trashed?: true;
  field_count: number;
  row_count: number;
  /** Rises with every change of a field. */
  schema_version: number;
  /** Rises by one with every write of records. */
  latest_version: number;
  created_at: string;
  updated_at: string;
  /** The role of whoever asks. */
  current_user_role: ResourceRole;
  metadata: { field_names: string[]; record_count: number; field_count: number };
}

// ---- Fields

export interface TableField {
  id: string;
  table_id: string;
  name: string;
  field_type: FieldType;
  /** Whether the field's cells are the records' titles. */
  is_primary: boolean;
  /** 0, 1, 2 … */
  sort_order: number;
  description: string;
  default_value: FieldDefault | null;
  options: FieldOptions;
  /** The column's width in pixels; null for the type's own. */
  width: number | null;
  validation_rules: ValidationRules | null;
  /** The roles for which the field exists. Empty: all of them. */
  visibility_roles: ResourceRole[];
}

/** What the table fills in where a new record says nothing: a value, the moment, or whoever makes it. */
export type FieldDefault =
  | { mode: "literal"; value: unknown }
  | { mode: "created_time" | "last_modified_time" | "creator" };

/** What belongs to a field's type. What isn't known here is kept as it came. */
export interface FieldOptions extends Partial<LinkFieldConfig> {
  choices?: FieldChoice[];
  /** How dates are written. */
  formatting?: Partial<DateFormatting>;
  /** How dates that were texts wrote days whose year stood last. */
  writing?: DayWriting;
  /** Set for numbers that were texts and wrote "1.234,5". */
  decimal?: ",";
  /** Whether numbers show their thousands: false for years, places and orders, which show as "1234567". */
  grouping?: boolean;
  /** How many decimals a number shows at least: 2 for "12.50". */
  decimals?: number;
  /** What stands beside amounts, such as "€" or "CHF". */
  currency?: string;
  /** Characters of a text. */
  max_length?: number;
  /** Whether the field takes several people. */
  multiple?: boolean;
  /** Whether the table got this link by itself, for records that hang below others. */
  isForSubRecords?: boolean;
  [other: string]: unknown;
}

export interface FieldChoice {
  /** What cells hold. */
  value: string;
  label: string;
  color?: string;
  /** The value that cells have held so far, only when a choice is sent: they get the new one in the same change. */
  was?: string;
  /** The table's version in which a cell brought it along. Missing as soon as somebody has saved the field's settings. */
  learned?: number;
}

export interface DateFormatting {
  date: string;
  /** "None" for plain days. */
  time: string;
  /** Such as "Asia/Shanghai". */
  timeZone: string;
}

export type Relationship = "OneOne" | "OneMany" | "ManyOne" | "ManyMany";

interface LinkFieldConfig {
  foreignTableId: string;
  /** "ManyOne": many records here link to one there each. */
  relationship: Relationship;
  /** Whether the other table has no field that shows the links from its side. */
  isOneWay: boolean;
  /** The field there that does. */
  symmetricFieldId: string;
  /** Shows in place of the other table's titles. */
  lookupFieldId: string;
  visibleFieldIds: string[];
  /** The view whose records alone can be linked. */
  filterByViewId: string;
}

// ---- Records

/**
 * A cell by its field's type: text, number, true or false; a choice's value or a list of them; "YYYY-MM-DD" or an
 * instant in UTC; ids of people; files; linked records.
 */
export type CellValue =
  | string
  | number
  | boolean
  | readonly string[]
  | readonly AttachmentReference[]
  | readonly LinkedRecord[];

/** Cells by field id. Empty ones are left out. */
export type Cells = Readonly<Record<string, CellValue>>;

export interface TableRecord {
  id: string;
  table_id: string;
  fields: Cells;
  /** The record's place in this answer. */
  order: number;
  /** The version of the table at the record's last change. */
  version: number;
  created_at: string;
  updated_at: string;
  created_by_id: string;
  updated_by_id: string;
}

export interface LinkedRecord {
  id: string;
  /** The record's title as it is now; a given one is ignored. */
  title?: string;
}

/** A file in a cell. Its addresses are made anew at each reading and never stored. */
export interface AttachmentReference {
  reference_id: string;
  file_id: string;
  table_id?: string;
  field_id?: string;
  record_id?: string;
  name: string;
  size?: number;
  mime_type?: string;
  url?: string;
  thumbnail_url?: string;
  smThumbnailUrl?: string;
  lgThumbnailUrl?: string;
  preview_url?: string;
}

// ---- Views

export const VIEW_TYPES = ["grid", "kanban", "calendar", "gallery", "form", "flashcard"] as const;
export type ViewType = (typeof VIEW_TYPES)[number];

export interface TableView extends ViewRules {
  id: string;
  table_id: string;
  name: string;
  view_type: ViewType;
  description: string;
  /** The ids of the fields that show; empty: all. */
  visible_fields: string[];
  field_order: string[];
  column_meta: Record<string, ColumnMeta>;
  /** What belongs to its type, such as `group_by_field`, `row_height`, `subRecordParentFieldId`. */
  config: ViewConfig;
  is_shared: boolean;
  /** Whether the view is locked: then it takes no change but of this. */
  is_locked: boolean;
  /** 0, 1, 2 … The first is the one that a table opens with. */
  order: number;
  created_at: string;
  updated_at: string;
}

export interface ViewRules {
  filters: FilterRule[];
  filter_logic: FilterLogic;
  sorts: SortRule[];
  /** The first is the outermost. */
  groups: SortRule[];
}

export interface ViewConfig {
  /** The same as the view's own. */
  filter_logic?: FilterLogic;
  /** The field by which a board has its columns. */
  group_by_field?: string;
  card_title_field?: string;
  /** The field by which a calendar has its days. */
  date_field?: string;
  end_date_field?: string;
  row_height?: number;
  /** The link field by which records hang below others. */
  subRecordParentFieldId?: string;
  [other: string]: unknown;
}

/** The settings by which a view's records come to stand where they do: by columns, by days, below each other. */
export const PLACING_SETTINGS = [
  "group_by_field",
  "date_field",
  "end_date_field",
  "subRecordParentFieldId",
] as const satisfies (keyof ViewConfig)[];
export type PlacingSettings = Pick<ViewConfig, (typeof PLACING_SETTINGS)[number]>;

/** The view as a question means it, which may place its records otherwise than the saved one does. */
export const viewAsAsked = <View extends Pick<TableView, "config">>(
  view: View,
  { config }: { config?: PlacingSettings },
): View => (config ? { ...view, config: { ...view.config, ...config } } : view);

export interface ColumnMeta {
  order?: number;
  width?: number;
  visible?: boolean;
  hidden?: boolean;
  /** The statistic below the column. */
  statistic?: string;
  [other: string]: unknown;
}

export type FilterLogic = "and" | "or";

export interface FilterRule {
  id: string;
  field_id: string;
  /** The operator as the editor names it; `normalizeFilterOperator` gives the one name for each. */
  operator: string;
  value: unknown;
  /** Whether the filter counts; so unless this is false. */
  enabled?: boolean;
}

export interface SortRule {
  field_id: string;
  direction: "asc" | "desc";
}
