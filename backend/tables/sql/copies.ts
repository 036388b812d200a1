/*
 * Works out what a query may see: it looks for the names of readable tables in the query's text
 * and describes a copy of each one it finds. A description holds a name, a source table and one
 * piece of SQL per column; `copyTable` in sqlProcess.ts later joins these into a single INSERT,
 * with `own` standing for the record being copied. Each `?` in a piece needs its value in the same
 * place in `values`, since all columns' values are bound in one row. The selection and the current
 * view become further copies, narrowed by `only`.
 */
import { CURRENT_VIEW, SELECTION, sqlNames } from "#protocol/tables/sqlNames.ts";
import { zoneOfField } from "#protocol/tables/dates.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { SqlRequest } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { findView } from "../catalog/viewRows.ts";
import { listTables } from "../catalog/tableInfo.ts";
import { fieldsOf, maySee, type StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { listedNumbers } from "../query/listedNumbers.ts";
import { cellOf } from "../query/where.ts";
import { endsOf, findTitles } from "../recordRows.ts";
import { findTable } from "../schema.ts";
import type { TableCopy } from "./sqlProcess.ts";

/**
 * The tables that a query names, as far as the person may read them, and what of them it gets to see. `tables` are the
 * names of all that it could have asked for.
 */
export async function copiesFor(
  backend: Backend,
  who: Actor,
  { organization_id: organizationId, sql, selection, view, by_clock: isByClock }: SqlRequest,
): Promise<{ copies: TableCopy[]; tables: string[] }> {
  const tables = listTables(backend, who, { organizationId });
  const names = sqlNames(tables);
  // The search is in plain text, so a name inside a string counts too. That costs a copy that
  // isn't needed, but shows nothing new, as only listed tables are candidates.
  const copies = tables
    .filter(({ id }) => isNamedIn(sql, names.get(id)!))
    .map(({ id, current_user_role }) => copyOf(id, names.get(id)!, current_user_role));
  // A selection in a table that isn't listed makes no copy, so the query fails on an unknown
  // table.
  const picked = isNamedIn(sql, SELECTION) && tables.find(({ id }) => id === selection?.table_id);
  if (picked) {
    const own = copyOf(picked.id, SELECTION, picked.current_user_role);
    // Without any record ids this is an empty table, not a missing one.
    copies.push({ ...own, only: { column: "id", values: selection!.record_ids } });
  }
  const shown = view && isNamedIn(sql, CURRENT_VIEW) ? findView(backend.db, view.id) : undefined;
  const seen = tables.find(({ id }) => id === shown?.table_id);
  if (seen) {
    const { id: tableId, current_user_role: role } = seen;
    // The rows follow the person's role and the query sent along. They come as numbers, hence `n`
    // here and `id` above, and tell which records belong, not their order.
    const values = await listedNumbers(backend, { tableId, role, view: shown!, query: view!.query ?? {} });
    copies.push({ ...copyOf(tableId, CURRENT_VIEW, role), only: { column: "n", values: [...values] } });
  }
  // All names, not just those copied: `runSql` suggests them when a query names a table that isn't
  // there.
  return { copies, tables: [...names.values()] };

  function copyOf(id: string, name: string, role: Parameters<typeof maySee>[1]): TableCopy {
    const table = findTable(backend.db, id)!;
    // A hidden field gets no column at all, so asking for it fails like a misspelt name.
    const fields = fieldsOf(backend.db, id).filter((field) => maySee(field, role));
    // `copyTable` puts the record's own id first, so a field called "ID" has to become "ID 2".
    const taken = new Set(["id"]);
    const columns = fields.map((field) => ({
      name: freeName(taken, field.name),
      value: valueOf(field, organizationId),
    }));
    return { name, from: recordsTable(table.no), columns };
  }

  /** Links are the ids of their records, people their names: both as a list in JSON. */
  function valueOf(field: StoredField, organization: string): TableCopy["columns"][number]["value"] {
    if (field.link !== null) {
      const other = findTitles(backend.db, field.options.foreignTableId);
      // The column stays, empty, so that queries naming it still run.
      if (!other) return { text: "NULL", values: [] };
      // A link can be read from both ends: `here` is the column that holds this record, `there`
      // the one with its partner.
      const [here, there] = endsOf(field);
      return {
        text: `(SELECT nullif(json_group_array(other.id), '[]') FROM source.record_links AS links
          JOIN source.${recordsTable(other.no)} AS other ON other.n = links.${there}
          WHERE links.link = ? AND links.${here} = own.n)`,
        values: [field.link],
      };
    }
    const cell = cellOf(field);
    // With the zone Asia/Seoul, 2027-01-02T23:10:00.000Z becomes 2027-01-03 08:10:00.
    if (isByClock && classOfField(field.field_type) === "date")
      return { text: `by_clock(${cell}, ?)`, values: [zoneOfField(field)] };
    // `ids` is SQL that yields a JSON array. The text has one `?`, for the organization, whose
    // nicknames go before people's own.
    const people = (ids: string) => ({
      text: `(SELECT json_group_array(coalesce(members.nickname, users.nickname))
        FROM json_each(${ids}) AS person JOIN source.users AS users ON users.id = person.value
        LEFT JOIN source.members AS members ON members.user_id = users.id AND members.organization_id = ?)`,
      values: [organization],
    });
    switch (field.field_type) {
      case "user":
        // Without the CASE an empty cell would give '[]' instead of NULL. The text of `people`
        // stands in it once, so its one value still fits.
        return { ...people(cell), text: `CASE WHEN ${cell} IS NOT NULL THEN ${people(cell).text} END` };
      case "created_by":
      case "last_modified_by":
        // A single id is wrapped, so that it also comes out as a list of names.
        return people(`json_array(${cell})`);
      case "attachment":
        return {
          text: `(SELECT json_group_array(value ->> '$.name') FROM json_each(${cell}))`,
          values: [],
        };
      default:
        return { text: cell, values: [] };
    }
  }
}

/** Names of fields that SQL would take for the same. */
function freeName(taken: Set<string>, name: string): string {
  let free = name;
  // Compares in lower case, as SQLite does with names: after "id", a field "ID" becomes "ID 2",
  // and another called "id" becomes "id 3".
  for (let count = 2; taken.has(free.toLowerCase()); count++) free = `${name} ${count}`;
  taken.add(free.toLowerCase());
  return free;
}

/** Whether a query names something as a whole word, in quotes or not. */
function isNamedIn(sql: string, name: string): boolean {
  const [text, word] = [sql.toLowerCase(), name.toLowerCase()];
  // Inside quotes SQL doubles a quote, so 客户 "A" may also stand as 客户 ""A"".
  return [word, word.replaceAll('"', '""')].some((each) => {
    // Goes on after a hit inside a longer word: in "preorders, orders" only the second is the
    // table.
    for (let at = text.indexOf(each); at >= 0; at = text.indexOf(each, at + 1))
      if (!isLetter(text[at - 1]) && !isLetter(text[at + each.length])) return true;
    return false;
  });
}

/**
 * Undefined is the text's start or end, which bounds a word. Digits and underscores don't, so
 * "orders_2" doesn't name "orders".
 */
const isLetter = (character: string | undefined) =>
  character !== undefined && /[\p{L}\p{N}_]/u.test(character);
