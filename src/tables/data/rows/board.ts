import type { KanbanGroup, ViewRecordsQuery, ViewRecordsResponse } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { groupPath, UNGROUPED } from "#protocol/tables/groupPath.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, TableField, TableRecord } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { Placement } from "../session/outbox.ts";
import type { KanbanColumn } from "../types.ts";
import type { ReadContent } from "./contents.ts";

export interface BoardContent {
  fieldId: string | null;
  columns: readonly KanbanColumn[];
}

type AskPage = (query: ViewRecordsQuery) => Promise<ViewRecordsResponse>;

/**
 * Reads all columns of a board with their first cards, and more of those whose `extents` (by their keys) reach further.
 */
export async function readBoard(
  ask: AskPage,
  fields: readonly TableField[],
  extents: ReadonlyMap<string, number>,
): Promise<ReadContent<BoardContent>> {
  const answer = await ask({ per_group_limit: TABLE_LIMITS.kanbanSlice });
  const fieldId = answer.metadata?.group_by_field ?? null;
  const field = fields.find(({ id }) => id === fieldId);
  const groups = columnsIn(answer);
  const records: TableRecord[] = [];
  const columns: KanbanColumn[] = [];
  for (const group of groups) {
    const value = valueOfColumn(field, group);
    const key = keyOfCell(field, value);
    const found = [...group.records];
    while (found.length < Math.min(group.count, extents.get(key) ?? 0)) {
      const limit = Math.min(TABLE_LIMITS.page, extents.get(key)! - found.length);
      const more = await ask({
        per_group_limit: limit,
        group_offsets: onlyAfter(groups, group, found.length),
      });
      const next =
        columnsIn(more).find(({ group_value }) => group_value === group.group_value)?.records ?? [];
      if (next.length === 0) break;
      found.push(...next);
    }
    records.push(...found);
    const ids = found.map(({ id }) => id);
    columns.push({ key, value, label: group.group_label, color: group.color, count: group.count, ids });
  }
  return { content: { fieldId, columns }, records, latest_version: answer.latest_version };
}

const columnsIn = ({ metadata }: ViewRecordsResponse): readonly KanbanGroup[] =>
  Array.isArray(metadata?.groups) ? metadata.groups : [];

const nameOf = ({ group_value }: KanbanGroup) => group_value ?? UNGROUPED;

/** The other columns begin behind their last card, so that none of theirs comes along. */
const onlyAfter = (groups: readonly KanbanGroup[], group: KanbanGroup, offset: number) =>
  Object.fromEntries(groups.map((one) => [nameOf(one), one === group ? offset : one.count + 1]));

/** The value that a card's cell holds in this column. The server names columns by texts. */
function valueOfColumn(
  field: TableField | undefined,
  { group_value, records }: KanbanGroup,
): CellValue | null {
  if (!field || group_value === null) return null;
  const [first] = records;
  if (first && !isEmptyValue(first.fields[field.id])) return first.fields[field.id]!;
  switch (classOfField(field.field_type)) {
    case "checkbox":
      return group_value === "true";
    case "number":
      return Number(group_value);
    case "multi_select":
    case "user":
      return group_value.split(",");
    default:
      return group_value;
  }
}

/** The key of the column in which a record with this value stands. */
export function keyOfCell(
  field: Pick<TableField, "field_type"> | undefined,
  value: CellValue | null | undefined,
): string {
  if (!field) return groupPath([null]);
  // what was never filled counts as unchecked
  const shown = isEmptyValue(value) ? (field.field_type === "checkbox" ? false : null) : value;
  return groupPath([shown]);
}

/**
 * The columns as they are with what was changed here: a card stands where its cell says, beside the one at which it was
 * put down.
 */
export function placeCards(
  columns: readonly KanbanColumn[],
  placements: readonly Placement[],
  keyOf: (recordId: string) => string | undefined,
): KanbanColumn[] {
  const placed = new Map(columns.map(({ key, ids, count }) => [key, { ids: [...ids], count }]));
  const at = new Map(columns.flatMap(({ key, ids }) => ids.map((id): [string, string] => [id, key])));

  const take = (id: string) => {
    const column = placed.get(at.get(id) ?? "");
    if (!column) return;
    column.ids.splice(column.ids.indexOf(id), 1);
    column.count--;
    at.delete(id);
  };
  const put = (id: string, anchorId: string | undefined, isBefore: boolean) => {
    const key = keyOf(id);
    const column = placed.get(key ?? "");
    // one for its value comes with the next answer
    if (!column || key === undefined) return;
    take(id);
    const beside = anchorId === undefined ? -1 : column.ids.indexOf(anchorId);
    column.ids.splice(beside < 0 ? column.ids.length : beside + (isBefore ? 0 : 1), 0, id);
    column.count++;
    at.set(id, key);
  };

  for (const { key, ids } of columns)
    for (const id of ids) if (keyOf(id) !== undefined && keyOf(id) !== key) put(id, undefined, false);
  for (const { kind, ids, place } of placements) {
    if (kind === "remove") ids.forEach(take);
    else {
      const isBefore = place?.position === "before";
      let anchorId = place?.anchorId;
      for (const id of kind === "create" ? ids.filter((made) => !at.has(made)) : ids) {
        put(id, anchorId, isBefore && anchorId === place?.anchorId);
        anchorId = id;
      }
    }
  }
  return columns.map((column) => ({ ...column, ...placed.get(column.key)! }));
}
