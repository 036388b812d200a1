/*
 * Answers what a client asks about a view, either with the changes since a version it already has
 * or with a full answer that fits the type of view. Boards and calendars have readers of their
 * own; all other types go through `rowRecords`. That narrows one ordered list of record numbers
 * step by step, from the matches to the roots of a tree, then to those outside skipped groups, and
 * then to one page. Just the records of that page go to `pageRecords`.
 */
import type { ViewRecordsResponse } from "#protocol/api/table.ts";
import { groupNode, withoutGroups } from "#protocol/tables/groupStretches.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { type Asked, clamp, readQuestion, type ViewQuestion } from "./asked.ts";
import { calendarRecords } from "./calendar.ts";
import { readChanges } from "./changes.ts";
import { groupsOf } from "./groups.ts";
import { kanbanRecords } from "./kanban.ts";
import type { Lists } from "./lists.ts";
import { numberOf, pageRecords, wantsIdsOnly } from "./pageRecords.ts";
import { treeOf, treePlaces } from "./tree.ts";
import type { ReadingSource } from "./source.ts";

export interface ViewRecordsQuestion extends ViewQuestion {
  /** What the column of a board is called whose records have no value. */
  ungrouped?: string;
}

const PAGE_SIZE = 100;

/** A page of a view, and what is to be known of the whole. */
export function viewRecords(
  source: ReadingSource,
  lists: Lists,
  question: ViewRecordsQuestion,
): ViewRecordsResponse {
  const asked = readQuestion(source, lists, question);
  const { table, view, query } = asked;
  const answer = {
    view: { id: view.id, name: view.name, view_type: view.view_type, config: view.config },
    latest_version: table.version,
    has_changes: true,
    delta: false,
  };
  // Version 0 counts as given, hence the comparison with undefined. Without usable changes the
  // full answer follows.
  const changes = query.since_version === undefined ? undefined : readChanges(asked, query.since_version);
  // The changes are spread last, so they win over the defaults in `answer`.
  if (changes) return { ...answer, ...changes };
  switch (view.view_type) {
    case "kanban":
      return { ...answer, ...kanbanRecords(asked, question.ungrouped ?? "") };
    case "calendar":
      return { ...answer, ...calendarRecords(asked) };
    default:
      return { ...answer, ...rowRecords(asked) };
  }
}

/** The answer for views that show records one below the other. */
function rowRecords(
  asked: Asked,
): Pick<ViewRecordsResponse, "records" | "total" | "matched_total" | "page" | "page_size" | "metadata"> {
  const { source, lists, table, view, query, where, groups, sorts } = asked;
  const list = lists.of(table, [...groups, ...sorts], where);
  const tree = treeOf(asked, list);
  // of records that hang below others, pages and groups count the uppermost
  const rows = tree ? tree.roots : list;
  // The groups are stretches of positions in `rows`, so `withoutGroups` has to get this same list.
  const tops = groups.length > 0 ? groupsOf(asked, rows) : undefined;
  const shown = tops ? withoutGroups(rows, tops, new Set(query.skip_groups)) : rows;

  const size = clamp(
    query.page_size ?? PAGE_SIZE,
    wantsIdsOnly(query) ? TABLE_LIMITS.idPage : TABLE_LIMITS.page,
  );
  const around = query.around === undefined ? undefined : numberOf(source, table, query.around);
  // Below a root a record has no place of its own in `shown`, so its root is looked for. The
  // result is -1 if the record isn't shown, for example because its group is skipped.
  const place = around === undefined ? undefined : shown.indexOf(tree ? tree.rootOf(around) : around);
  // Place 250 with a page size of 100 is on page 3, which begins at 200. A record that isn't shown
  // falls back to the page that was asked for.
  const page = place !== undefined && place >= 0 ? Math.floor(place / size) + 1 : clamp(query.page ?? 1);
  const first = (page - 1) * size;
  const ns = shown.slice(first, first + size);
  // Pages are cut by roots, and each root brings all its records along: a page can hold more
  // records than `page_size`.
  const branches = tree && ns.flatMap((root) => tree.withAllBelow(root));
  // There has to be one record for each number, in the same order, since the ids for `treePlaces`
  // are matched by index below.
  const records = pageRecords(asked, branches ? branches.map(({ n }) => n) : ns, first);

  // Both totals count the matches themselves, also those that hang below others or are in skipped
  // groups. The roots left for paging are in `root_count`.
  return {
    records,
    total: list.length,
    matched_total: list.length,
    page,
    page_size: size,
    metadata: {
      view_type: view.view_type,
      ...(place !== undefined && { around_index: place < 0 ? null : place }),
      ...(tops && {
        groups: {
          fields: groups.map(({ field, direction }) => ({ field_id: field.id, direction })),
          nodes: tops.map(groupNode),
        },
      }),
      ...(tree && {
        sub_records: {
          tree_data: treePlaces(branches!, new Map(branches!.map(({ n }, index) => [n, records[index]!.id]))),
          root_count: shown.length,
        },
      }),
    },
  };
}
