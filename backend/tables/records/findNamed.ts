import type { Backend } from "../../core/backend.ts";
import { tableFailure } from "../failures.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { namesIn } from "../query/people.ts";
import { findTitles } from "../recordRows.ts";
import { type Admitted, roleFor } from "../rights.ts";
import { findTable } from "../schema.ts";

interface Sent {
  fields: Readonly<Record<string, unknown>>;
}

/**
 * Whoever names fields as people read them may name linked records by their titles, too, and people by their names. A
 * name that nobody has, or more than one, is refused: else the cell would silently stay empty.
 */
export function findNamed<Record extends Sent>(
  backend: Backend,
  admitted: Pick<Admitted, "who" | "table">,
  fields: readonly StoredField[],
  records: readonly Record[],
): readonly Record[] {
  const ids = new Map<string, ReadonlyMap<string, string>>();
  for (const field of fields) {
    if (field.link === null && field.field_type !== "user") continue;
    const named = new Set(records.flatMap(({ fields: cells }) => namesOf(cells[field.id])));
    if (named.size > 0) ids.set(field.id, idsOf(field, named));
  }
  if (ids.size === 0) return records;
  return records.map((record) => ({
    ...record,
    fields: Object.fromEntries(
      Object.entries(record.fields).map(([id, value]) => {
        const known = ids.get(id);
        const idOf = (item: unknown) => (typeof item === "string" ? (known?.get(item.trim()) ?? item) : item);
        return [id, known ? (Array.isArray(value) ? value.map(idOf) : idOf(value)) : value];
      }),
    ),
  }));

  function idsOf(field: StoredField, names: ReadonlySet<string>): Map<string, string> {
    const found = field.link === null ? peopleCalled(names) : recordsCalled(field, names);
    return new Map(
      [...names].map((name) => {
        const [id, ...others] = found.get(name) ?? [];
        if (id === undefined) throw tableFailure("NAME_UNKNOWN", { values: { name, field: field.name } });
        if (others.length > 0) throw tableFailure("NAME_AMBIGUOUS", { values: { name, field: field.name } });
        return [name, id];
      }),
    );
  }

  function peopleCalled(names: ReadonlySet<string>): Map<string, string[]> {
    const people = [...namesIn(backend.db, admitted.table)];
    const members = people.filter(([id]) => backend.sessions.roleIn(admitted.table.organization_id, id));
    return new Map(
      [...names].map((name) => [
        name,
        members.flatMap(([id, called]) => (id === name || called === name ? [id] : [])),
      ]),
    );
  }

  /** Titles of a table that the person may not read are nothing to try out. */
  function recordsCalled({ options }: StoredField, names: ReadonlySet<string>): Map<string, string[]> {
    const { db } = backend;
    const list = JSON.stringify([...names]);
    const found = new Map<string, string[]>();
    const add = (name: string, id: string) => found.set(name, [...(found.get(name) ?? []), id]);
    const other = findTable(db, options.foreignTableId ?? "");
    const titles = findTitles(db, options.foreignTableId);
    if (!other || !titles) return found;
    for (const { id } of db.all<{ id: string }>`SELECT record_id AS id FROM record_places
      WHERE table_no = ${other.no} AND record_id IN (SELECT value FROM json_each(${list}))`)
      add(id, id);
    const rest = [...names].filter((name) => !found.has(name));
    if (rest.length === 0 || !roleFor(backend, admitted.who, other)) return found;
    // numbers as people write them: 5, not 5.0
    const title = `iif(typeof(${titles.column}) = 'real', printf('%.15g', ${titles.column}), ${titles.column})`;
    const rows = db.query<{ id: string; title: unknown }>({
      text: `SELECT id, ${title} AS title FROM ${recordsTable(titles.no)}
        WHERE ${title} IN (SELECT value FROM json_each(?))`,
      values: [JSON.stringify(rest)],
    });
    for (const { id, title } of rows) add(String(title), id);
    return found;
  }
}

function namesOf(value: unknown): string[] {
  const items = Array.isArray(value) ? value : [value];
  return items.flatMap((item) => (typeof item === "string" && item.trim() ? [item.trim()] : []));
}
