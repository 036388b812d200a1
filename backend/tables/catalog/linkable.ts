import type { SQLInputValue } from "node:sqlite";
import type { LinkableRecords } from "#protocol/api/table.ts";
import { cellText } from "#protocol/tables/cellText.ts";
import { fieldsOf, type StoredField } from "../fields.ts";
import { fromColumn } from "../columns.ts";
import { column, recordsTable } from "../physical.ts";
import { searchIn } from "../query/searchIn.ts";
import { type Condition, join, whereRules } from "../query/where.ts";
import { endsOf, readRecords } from "../recordRows.ts";
import type { Source, TableRow } from "../schema.ts";
import { findView } from "./viewRows.ts";

export interface LinkableQuestion {
  /** The other table, and the link field through which it is looked at. */
  table: TableRow;
  field: StoredField;
  /** The other table's fields that come along; null for whoever may only see titles that are linked already. */
  shown: readonly StoredField[] | null;
  search: string;
  /** The only titles that count; any without it. */
  titles?: readonly string[];
  /** The fields to search; without any, the titles are. */
  searched: readonly StoredField[];
  excluded: string | undefined;
  selected: readonly string[];
  onlySelected: boolean;
  page: number;
  pageSize: number;
}

/** Which records a link field can point at; those that are chosen already come first. */
export function findLinkable(source: Source, question: LinkableQuestion): LinkableRecords {
  const { table, field, shown, search, page, pageSize } = question;
  const all = fieldsOf(source, table.id);
  const title = all.find(({ is_primary }) => is_primary);
  if (!title) return { records: [], total: 0 };
  const selected = JSON.stringify(question.selected);
  const conditions: Condition[] = [];
  const only = (text: string, ...values: SQLInputValue[]) => conditions.push({ text, values });

  if (question.excluded) only("id <> ?", question.excluded);
  if (question.onlySelected) only("id IN (SELECT value FROM json_each(?))", selected);
  if (!shown) only(`n IN (SELECT ${endsOf(field)[1]} FROM record_links WHERE link = ?)`, field.link);
  const view = findView(source, field.options.filterByViewId ?? "");
  if (view?.table_id === table.id) conditions.push(whereRules(all, view.filters, view.filter_logic));
  const searched = shown && question.searched.length > 0 ? question.searched : [title];
  if (search) conditions.push(searchIn(source, table, searched, search));

  const name = recordsTable(table.no);
  if (question.titles) only("n IN (SELECT value FROM json_each(?))", JSON.stringify(titled(question.titles)));

  const { text: where, values } = join(conditions, "and");
  const [count] = source.query<{ total: number }>({
    text: `SELECT count(*) AS total FROM ${name} WHERE ${where}`,
    values,
  });
  const rows = source.query<{ n: number }>({
    text: `SELECT n FROM ${name} WHERE ${where}
      ORDER BY id NOT IN (SELECT value FROM json_each(?)), position LIMIT ? OFFSET ?`,
    values: [...values, selected, pageSize, (page - 1) * pageSize],
  });
  const fields = [title, ...(shown ?? []).filter(({ id }) => id !== title.id)];
  const ns = rows.map(({ n }) => n);
  const records = readRecords(source, table, fields, ns).map(({ id, fields: cells }) => ({
    id,
    title: cellText(title, cells[title.id]),
    fields: shown ? cells : {},
  }));
  return { records, total: count!.total };

  /** The numbers of the records with these titles: what cells hold often isn't what they say. */
  function titled(titles: readonly string[]): number[] {
    const wanted = new Set(titles);
    const all = source.query<{ n: number; title: unknown }>({
      text: `SELECT n, ${column(title!.slot!)} AS title FROM ${name}`,
    });
    return all.flatMap((row) =>
      wanted.has(cellText(title!, fromColumn(title!, row.title)).trim()) ? row.n : [],
    );
  }
}
