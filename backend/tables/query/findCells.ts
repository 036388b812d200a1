import type { SearchHit, SearchRecordsRequest, SearchTotal } from "#protocol/api/table.ts";
import { recordsTable } from "../physical.ts";
import type { Source } from "../schema.ts";
import { readQuestion, searchedFields, type ViewQuestion } from "./asked.ts";
import type { Lists } from "./lists.ts";
import { idsOf } from "./pageRecords.ts";
import { searchIn } from "./searchIn.ts";
import { treeOf } from "./tree.ts";
import { join } from "./where.ts";

export type SearchQuestion = ViewQuestion & Required<Pick<SearchRecordsRequest, "search" | "skip" | "take">>;

/** The cells that show the words, in the order of the view: from row to row, each from its first column on. */
export function findCells(
  source: Source,
  lists: Lists,
  { search, skip, take, ...question }: SearchQuestion,
): [SearchTotal, ...SearchHit[]] {
  const asked = readQuestion(source, lists, question);
  const { table, groups, sorts, where } = asked;
  const fields = searchedFields(asked.fields, asked.view, asked.query);
  const words = search.trim();
  if (!words || fields.length === 0) return [{ __meta: true, total_count: 0 }];

  const conditions = fields.map((field) => searchIn(source, table, [field], words));
  const any = join(conditions, "or");
  const rows = source.query<Record<string, number>>({
    text: `SELECT n, ${conditions.map(({ text }, index) => `${text} AS f${index}`).join(", ")}
      FROM ${recordsTable(table.no)} WHERE ${any.text}`,
    values: [...any.values, ...any.values],
  });

  const list = lists.of(table, [...groups, ...sorts], where);
  const tree = treeOf(asked, list);
  const places = new Map((tree?.roots ?? list).map((n, place) => [n, place]));
  const isInView = new Set(list);
  const hits = rows
    .filter(({ n }) => isInView.has(n!))
    .map((row) => ({ row, index: places.get(tree ? tree.rootOf(row.n!) : row.n!)! }))
    .sort((one, other) => one.index - other.index)
    .flatMap(({ row, index }) =>
      fields.flatMap(({ id }, column) => (row[`f${column}`] ? [{ n: row.n!, field_id: id, index }] : [])),
    );
  const page = hits.slice(skip, skip + take);
  const ids = idsOf(
    source,
    table,
    page.map(({ n }) => n),
  );
  return [
    { __meta: true, total_count: hits.length },
    ...page.map(({ n, field_id, index }) => ({ id: ids.get(n)!, field_id, index })),
  ];
}
