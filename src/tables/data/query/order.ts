import type { GroupNode } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import type { AttachmentReference, CellValue, LinkedRecord, SortRule } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { sortKey } from "#protocol/tables/sortKey.ts";
import { itemsOf, type RuledField } from "./filterRules.ts";

/** What a cell is sorted by; null for an empty one, which stands last both ways. */
export type Key = string | number | null;

/**
 * Makes the keys of a field's cells, in the order that the server keeps, too. With `asGroup` only equal cells are alike,
 * however alike their texts are to people.
 */
export function keyMaker(
  field: RuledField,
  nameById: Readonly<Record<string, string>>,
  asGroup: boolean,
): (cell: CellValue | null | undefined) => Key {
  const whole = (text: string, cell: string) => (asGroup ? `${sortKey(text)}\0${cell}` : sortKey(text));
  const keyOf = makerOf(field, nameById, whole);
  // what was never filled counts as unchecked
  if (classOfField(field.field_type) === "checkbox") return (cell) => (cell === true ? 1 : 0);
  return (cell) => (isEmptyValue(cell) ? null : keyOf(cell!));
}

function makerOf(
  { field_type, options }: RuledField,
  nameById: Readonly<Record<string, string>>,
  whole: (text: string, cell: string) => string,
): (cell: CellValue) => Key {
  switch (classOfField(field_type)) {
    case "number":
      return (cell) => (typeof cell === "number" ? cell : null);
    case "date":
      return String;
    case "attachment":
      return (cell) => {
        const items = [cell].flat() as Partial<LinkedRecord & AttachmentReference>[];
        const texts = items.map(({ name, title }) => name ?? title ?? "");
        const ids = items.map(({ id, reference_id }) => id ?? reference_id).sort();
        return whole(texts.join(", "), ids.join(","));
      };
    case "select":
    case "multi_select": {
      // as their author has put them; those that aren't offered any more come behind
      const places = new Map((options.choices ?? []).map(({ value }, place) => [value, place]));
      const placeOf = (value: string) =>
        places.has(value) ? String(places.get(value)).padStart(4, "0") : `~${whole(value, value)}`;
      return (cell) => itemsOf(cell).map(placeOf).sort().join(",");
    }
    case "user":
      return (cell) =>
        itemsOf(cell)
          .map((id) => whole(nameById[id] ?? id, id))
          .sort()
          .join(",");
    default:
      return (cell) => whole(String(cell), String(cell));
  }
}

export interface SortColumn {
  /** By record id. */
  keys: ReadonlyMap<string, Key>;
  direction: SortRule["direction"];
}

/** What is alike stays as it stands. */
export function sortIds(ids: readonly string[], columns: readonly SortColumn[]): readonly string[] {
  if (columns.length === 0) return ids;
  return ids.toSorted((one, other) => {
    for (const { keys, direction } of columns) {
      const [a, b] = [keys.get(one) ?? null, keys.get(other) ?? null];
      if (a === b) continue;
      if (a === null || b === null) return a === null ? 1 : -1;
      return a < b === (direction === "asc") ? -1 : 1;
    }
    return 0;
  });
}

/** A stretch of a sorted list, up to `to`, which isn't part of it. */
export interface Group {
  from: number;
  to: number;
  path: string;
  value: CellValue | null;
  children: Group[];
}

export interface GroupColumn extends SortColumn {
  field: RuledField;
  cell(id: string): CellValue | null | undefined;
}

/** The groups are the first that the list is sorted by, so that each is a stretch of it. */
export function buildGroups(ids: readonly string[], columns: readonly GroupColumn[]): Group[] {
  const build = (level: number, from: number, to: number, outer: readonly (CellValue | null)[]): Group[] => {
    const column = columns[level];
    const found: Group[] = [];
    if (!column) return found;
    const { keys, cell, field } = column;
    for (let start = from; start < to;) {
      const key = keys.get(ids[start]!);
      let end = start + 1;
      while (end < to && keys.get(ids[end]!) === key) end++;
      const own = cell(ids[start]!);
      const value = isEmptyValue(own) ? (classOfField(field.field_type) === "checkbox" ? false : null) : own!;
      const values = [...outer, value];
      const children = build(level + 1, start, end, values);
      found.push({ from: start, to: end, path: groupPath(values), value, children });
      start = end;
    }
    return found;
  };
  return build(0, 0, ids.length, []);
}

/** Each before those within it. */
export const everyGroup = (groups: readonly Group[]): Group[] =>
  groups.flatMap((group) => [group, ...everyGroup(group.children)]);

export const groupNode = ({ from, to, value, children }: Group): GroupNode => ({
  group_value: value,
  count: to - from,
  ...(children.length > 0 && { children: children.map(groupNode) }),
});

export function withoutGroups(
  ids: readonly string[],
  groups: readonly Group[],
  skipped: ReadonlySet<string>,
): readonly string[] {
  if (skipped.size === 0) return ids;
  return groups.flatMap(({ from, to, path, children }) => {
    if (skipped.has(path)) return [];
    return children.length > 0 ? withoutGroups(ids, children, skipped) : ids.slice(from, to);
  });
}
