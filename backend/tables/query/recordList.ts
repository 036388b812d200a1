/*
 * Answers a request for a table's records without any view's rules. The question is first resolved
 * by readQuestion; then either the changes since a known version are returned, or one page is cut
 * from the ordered list that lists.of gives. Both answers carry the table's version.
 */
import type { ResourceRole } from "#protocol/api/resource.ts";
import type { RecordList, RecordListQuery } from "#protocol/api/table.ts";
import type { FileAddresses } from "#protocol/fileAddresses.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { NO_SETTINGS as NO_VIEW_SETTINGS } from "../catalog/viewRows.ts";
import { NO_SETTINGS, type StoredField } from "../fields.ts";
import { type AskedView, clamp, readQuestion } from "./asked.ts";
import { readChanges } from "./changes.ts";
import type { Lists } from "./lists.ts";
import { pageRecords } from "./pageRecords.ts";
import type { ReadingSource } from "./source.ts";

export interface ListQuestion {
  tableId: string;
  role: ResourceRole;
  query: RecordListQuery;
  files?: FileAddresses | undefined;
}

const PAGE_SIZE = 100;

/** A table itself, without any view's rules. */
export const WHOLE: AskedView = { ...NO_VIEW_SETTINGS, id: "", name: "", view_type: "grid" };

export function recordList(
  source: ReadingSource,
  lists: Lists,
  { tableId, role, query, files }: ListQuestion,
): RecordList {
  const { sort_by, sort_order = "asc", ...rest } = query;
  const asked = readQuestion(source, lists, {
    tableId,
    role,
    files,
    view: WHOLE,
    query: { ...rest, search_hide_not_match_rows: true },
  });
  const { table, where } = asked;
  // Compared with undefined, so version 0 counts as given. When readChanges yields nothing, a full
  // page follows, marked with delta false.
  const changes = query.since_version === undefined ? undefined : readChanges(asked, query.since_version);
  if (changes) return { ...changes, latest_version: table.version };

  // A field of the table wins over a built-in one of the same name. A sort_by that matches neither
  // leaves the list unsorted instead of failing.
  const field =
    asked.fields.find(({ id, name }) => id === sort_by || name === sort_by) ?? OWN.get(sort_by ?? "");
  const list = lists.of(table, field ? [{ field, direction: sort_order }] : [], where);
  const page = clamp(query.page ?? 1);
  const page_size = clamp(query.page_size ?? PAGE_SIZE, TABLE_LIMITS.page);
  // Pages count from 1: page 3 of size 100 starts at index 200. A page past the end comes out
  // empty, while the totals stay right.
  const first = (page - 1) * page_size;
  return {
    records: pageRecords(asked, list.slice(first, first + page_size), first),
    total: table.record_count,
    matched_total: list.length,
    page,
    page_size,
    latest_version: table.version,
    ...(query.since_version !== undefined && { delta: false }),
  };
}

/** What records know of themselves, as fields, also where no field of the table shows it. */
const OWN: ReadonlyMap<string, StoredField> = new Map(
  (["created_time", "last_modified_time"] as const).map((type, index) => {
    const name = type === "created_time" ? "created_at" : "updated_at";
    const own = { ...NO_SETTINGS, id: name, table_id: "", name, field_type: type, is_primary: false };
    // created_at gets -1 and updated_at -2, so code that tells fields apart by number, as
    // createRanks does, keeps the two separate.
    return [name, { ...own, sort_order: 0, no: -1 - index, slot: null, link: null }];
  }),
);
