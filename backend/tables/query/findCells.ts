/*
 * Searches cells in one query and then walks the view's list to put the hits in order. The query
 * looks at the whole table; records outside the view's filters drop out because the walk starts
 * from the filtered list.
 */
import type { SearchHit, SearchRecordsRequest, SearchTotal } from "#protocol/api/table.ts";
import { recordsTable } from "../physical.ts";
import { readQuestion, searchedFields, type ViewQuestion } from "./asked.ts";
import type { Lists } from "./lists.ts";
import { idsOf } from "./pageRecords.ts";
import { searchIn } from "./searchIn.ts";
import { treeOf } from "./tree.ts";
import { join } from "./where.ts";
import type { ReadingSource } from "./source.ts";

export type SearchQuestion = ViewQuestion & Required<Pick<SearchRecordsRequest, "search" | "skip" | "take">>;

/** The cells that show the words, in the order of the view: from row to row, each from its first column on. */
export function findCells(
  source: ReadingSource,
  lists: Lists,
  { search, skip, take, ...question }: SearchQuestion,
): [SearchTotal, ...SearchHit[]] {
  const asked = readQuestion(source, lists, question);
  const { table, groups, sorts, where } = asked;
  const fields = searchedFields(asked.fields, asked.view, asked.query);
  const words = search.trim();
  if (!words || fields.length === 0) return [{ __meta: true, total_count: 0 }];

  // for each record a text of as many figures as there are fields: 1 where the field shows the words
  const conditions = fields.map((field) => searchIn(source, table, [field], words));
  // These values are needed twice, in the same order: for the figures in the SELECT, then for the
  // WHERE.
  const any = join(conditions, "or");
  // IS TRUE makes 0 of NULL, so no figure is lost. The empty text at the end keeps a single
  // field's result a text, which can be read by position: "010" means the second of three fields.
  const rows = source.lists<[number, string]>({
    text: `SELECT n, ${conditions.map(({ text }) => `(${text} IS TRUE)`).join(" || ")} || ''
      FROM ${recordsTable(table.no)} WHERE ${any.text}`,
    values: [...any.values, ...any.values],
  });
  const found: string[] = [];
  for (const [n, figures] of rows) found[n] = figures;

  const list = lists.of(table, [...groups, ...sorts], where);
  const tree = treeOf(asked, list);
  // In a tree, `index` is the place of the topmost row, shared by hits in the records below it.
  const hits: { n: number; field_id: string; index: number }[] = [];
  for (const [index, row] of (tree?.roots ?? list).entries())
    for (const n of tree ? tree.withAllBelow(row).map((below) => below.n) : [row]) {
      const figures = found[n];
      if (figures !== undefined)
        for (const [column, { id }] of fields.entries())
          if (figures[column] === "1") hits.push({ n, field_id: id, index });
    }
  // The total counts all hits, but ids are looked up for this page alone.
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
