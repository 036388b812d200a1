import type { ResourceRole } from "#protocol/api/resource.ts";
import type { ViewRecordsQuery } from "#protocol/api/table.ts";
import type { FileAddresses } from "#protocol/fileAddresses.ts";
import { GRID_MAX_GROUP_LEVELS } from "#protocol/tables/limits.ts";
import { type SortRule, type TableView, viewAsAsked, type ViewRules } from "#protocol/tables/model.ts";
import { fieldsOf, maySee, type StoredField } from "../fields.ts";
import { findTable, type TableRow } from "../schema.ts";
import type { Lists, Sorting } from "./lists.ts";
import { searchIn } from "./searchIn.ts";
import { resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";
import { type Condition, join, whereRules } from "./where.ts";
import type { ReadingSource } from "./source.ts";

export type AskedView = ViewRules &
  Pick<TableView, "id" | "name" | "view_type" | "config" | "visible_fields" | "field_order" | "column_meta">;

export interface ViewQuestion {
  tableId: string;
  /** The view with every rule, also on fields that whoever asks may not see. */
  view: AskedView;
  role: ResourceRole;
  query: ViewRecordsQuery;
  /** Where the files in the cells are, for answers that show them. */
  files?: FileAddresses | undefined;
}

/** A question together with the table as it is at that moment. */
export interface Asked {
  source: ReadingSource;
  lists: Lists;
  table: TableRow;
  view: AskedView;
  query: ViewRecordsQuery;
  /** The fields that whoever asks may see. For them there are no others. */
  fields: readonly StoredField[];
  where: Condition;
  groups: readonly Sorting[];
  sorts: readonly Sorting[];
  files: FileAddresses | undefined;
}

export function readQuestion(
  source: ReadingSource,
  lists: Lists,
  { tableId, view: saved, role, query, files }: ViewQuestion,
): Asked {
  const table = findTable(source, tableId);
  if (!table) throw new Error("The table has gone.");
  const view = viewAsAsked(saved, query);
  const all = fieldsOf(source, tableId);
  const fields = all.filter((field) => maySee(field, role));
  const isHidden = ({ field_id }: { field_id: string }) => !fields.some(({ id }) => id === field_id);

  // the view's own rules on fields that somebody doesn't see go on counting; what is sent can't ask about these
  const logic = query.filter_logic ?? view.filter_logic;
  const given = query.filters?.filter((rule) => !isHidden(rule));
  const filters = given ? [...view.filters.filter(isHidden), ...given] : view.filters;
  const conditions = [whereRules(all, filters, logic)];
  const words = query.search?.trim();
  if (words && query.search_hide_not_match_rows)
    conditions.push(searchIn(source, table, searchedFields(fields, view, query), words));

  return {
    source,
    lists,
    table,
    view,
    query,
    fields,
    where: join(conditions, "and"),
    groups: sortingsOf(fields, query.groups ?? view.groups, true).slice(0, GRID_MAX_GROUP_LEVELS),
    files,
    sorts: query.sorts ? sortingsOf(fields, query.sorts) : sortingsOf(all, view.sorts),
  };
}

/** The fields in which a search looks. Without a choice it looks where people see what it finds. */
export function searchedFields(
  fields: readonly StoredField[],
  view: AskedView,
  { search_field_ids }: ViewRecordsQuery,
): readonly StoredField[] {
  const wanted = textsOf(search_field_ids);
  return wanted ? fields.filter(({ id }) => wanted.includes(id)) : resolveDisplayedFields(fields, view);
}

/** Texts with commas between them, or a list; undefined when it names nothing. */
export function textsOf(value: string | readonly string[] | undefined): readonly string[] | undefined {
  const list = typeof value === "string" ? value.split(",").map((part) => part.trim()) : value;
  const given = list?.filter(Boolean);
  return given && given.length > 0 ? given : undefined;
}

const sortingsOf = (fields: readonly StoredField[], rules: readonly SortRule[], asGroup = false): Sorting[] =>
  rules.flatMap(({ field_id, direction }) => {
    const field = fields.find(({ id }) => id === field_id);
    return field ? [{ field, direction, asGroup }] : [];
  });

export const clamp = (value: number, most = Number.MAX_SAFE_INTEGER) =>
  Number.isFinite(value) ? Math.min(Math.max(Math.floor(value), 1), most) : 1;
