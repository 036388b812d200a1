import type { SQLInputValue } from "node:sqlite";
import type { LinkableRecords } from "#protocol/api/table.ts";
import { cellText } from "#protocol/tables/cellText.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { StoredField } from "../fields.ts";
import { column, recordsTable } from "../physical.ts";
import { endsOf, readRecords } from "../recordRows.ts";
import type { Source, TableRow } from "../schema.ts";

export interface LinkableQuery {
  /** The other table, and the link field through which it is looked at. */
  table: Pick<TableRow, "id" | "no">;
  field: StoredField;
  title: StoredField;
  /** Of the other table, those that come along; null for whoever may only see titles that are linked already. */
  shown: readonly StoredField[] | null;
  search: string;
  searched: readonly StoredField[];
  excluded: string | undefined;
  selected: readonly string[];
  onlySelected: boolean;
  page: number;
  pageSize: number;
}

/** Which records a link field can point at; those that are chosen already come first. */
export function findLinkable(db: Source, query: LinkableQuery): LinkableRecords {
  const { table, field, title, shown, page, pageSize } = query;
  const selected = JSON.stringify(query.selected);
  const conditions: [string, ...SQLInputValue[]][] = [];
  if (query.excluded) conditions.push(["id <> ?", query.excluded]);
  if (query.onlySelected) conditions.push(["id IN (SELECT value FROM json_each(?))", selected]);
  if (!shown)
    conditions.push([`n IN (SELECT ${endsOf(field)[1]} FROM record_links WHERE link = ?)`, field.link]);
  if (query.search) conditions.push(matching(shown ? query.searched : [title], query.search));

  const where = ["TRUE", ...conditions.map(([text]) => `(${text})`)].join(" AND ");
  const values = conditions.flatMap(([, ...given]) => given);
  const name = recordsTable(table.no);
  const [{ total }] = db.query<{ total: number }>({
    text: `SELECT count(*) AS total FROM ${name} WHERE ${where}`,
    values,
  }) as [{ total: number }];
  const rows = db.query<{ n: number }>({
    text: `SELECT n FROM ${name} WHERE ${where}
      ORDER BY id NOT IN (SELECT value FROM json_each(?)), position LIMIT ? OFFSET ?`,
    values: [...values, selected, pageSize, (page - 1) * pageSize],
  });

  const fields = [...new Set([title, ...(shown ?? [])])];
  const ns = rows.map(({ n }) => n);
  const records = readRecords(db, table, fields, ns).map(({ id, fields: cells }) => ({
    id,
    title: cellText(title, cells[title.id]),
    fields: shown ? cells : {},
  }));
  return { records, total };
}

/** Where one of the fields holds the words, also as the label of a choice. */
function matching(fields: readonly StoredField[], search: string): [string, ...SQLInputValue[]] {
  const like = `%${search.replace(/[\\%_]/g, "\\$&")}%`;
  const word = search.toLowerCase();
  const pieces = fields.flatMap((field): [string, ...SQLInputValue[]][] => {
    if (field.slot === null || classOfField(field.field_type) === "user") return [];
    const cell = column(field.slot);
    const choices = (field.options.choices ?? []).filter(({ label }) => label.toLowerCase().includes(word));
    return [
      [`${cell} LIKE ? ESCAPE '\\'`, like],
      ...choices.map(({ value }): [string, string] => [`instr(${cell}, ?)`, value]),
    ];
  });
  return [pieces.map(([text]) => text).join(" OR ") || "FALSE", ...pieces.flatMap(([, ...values]) => values)];
}
