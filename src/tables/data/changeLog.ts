import type { HistoryItem, HistoryOperation } from "#protocol/api/table.ts";
import { isSystemField, normalizeFieldType } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { isRecord } from "#protocol/values.ts";
import { type CellWords, compactCellValue, formatCellDisplayText, type ShownField } from "./cellDisplay.ts";

/** What has become of one cell, or of a field itself, after all that was done to it at once. */
export interface FieldChange {
  /** The changed record; null for a change that concerns none. */
  recordId: string | null;
  fieldId: string;
  fieldName: string | null;
  fieldType: string | null;
  /** What happened to a field itself; cells have none. */
  changeKind: "field_create" | "field_update" | "field_delete" | null;
  old: unknown;
  new: unknown;
}

/** What one person or agent did at once: an entry of the history. */
export interface OperationGroup {
  /** The id of the group's latest operation. */
  id: string;
  /** The latest first. */
  operations: readonly HistoryOperation[];
  changes: readonly FieldChange[];
  user: HistoryOperation["user"];
  action: string;
  action_display: string;
  startTime: string;
  endTime: string;
  hasUndone: boolean;
  count: number;
  recordIds: readonly string[];
  editorType: HistoryOperation["editor_type"];
  agentRunId: string | null;
}

/** The latest first. Edits that came to nothing are left out. */
export function groupOperations(operations: readonly HistoryOperation[]): OperationGroup[] {
  const sorted = operations.toSorted((one, other) => -inTime(one, other));
  const groups = Map.groupBy(sorted, ({ operation_group_id: group, id }) => group ?? `alone ${id}`);
  return [...groups.values()]
    .map(buildOperationGroup)
    .filter(({ action, changes }) => action !== "update" || changes.length > 0);
}

/** Orders changes by time, as many changes of one action have the same. */
const inTime = (one: HistoryOperation, other: HistoryOperation) =>
  Date.parse(one.created_at) - Date.parse(other.created_at) || (one.id < other.id ? -1 : 1);

function buildOperationGroup(operations: readonly HistoryOperation[]): OperationGroup {
  const [latest, earliest] = [operations[0]!, operations.at(-1)!];
  const { user, action, action_display } = earliest;
  return {
    id: latest.id,
    operations,
    changes: mergeFieldChanges(operations),
    user,
    action,
    action_display,
    startTime: earliest.created_at,
    endTime: latest.created_at,
    hasUndone: operations.some(({ is_undone }) => is_undone),
    count: operations.length,
    recordIds: [...new Set(operations.flatMap(({ record_id }) => record_id ?? []))],
    editorType: latest.editor_type,
    agentRunId: latest.agent_run_id,
  };
}

/** What a group is called by. An import makes its fields first; who adds a row may have edited others with it. */
export function whatWasDone({ operations, action, action_display }: OperationGroup): string {
  const made = new Set(operations.flatMap((one) => (one.action === "create" ? one.record_id : [])));
  const main =
    operations.find((one) => one.action === "import") ??
    (action === "create"
      ? operations.find((one) => one.action === "update" && !made.has(one.record_id))
      : undefined);
  return main?.action_display ?? action_display;
}

/** Sums up operations for each cell: from what was there at first to what is there in the end. */
export function mergeFieldChanges(operations: readonly HistoryOperation[]): FieldChange[] {
  const merged = new Map<string, FieldChange>();
  for (const change of operations.toSorted(inTime).flatMap(fieldChangesOfOperation)) {
    const key = `${change.recordId} ${change.fieldId}`;
    const first = merged.get(key);
    if (!first) merged.set(key, change);
    else
      merged.set(key, {
        ...first,
        fieldName: first.fieldName ?? change.fieldName,
        fieldType: first.fieldType ?? change.fieldType,
        changeKind: first.changeKind ?? change.changeKind,
        new: change.new,
      });
  }
  return [...merged.values()].filter((change) => !valuesEqual(change.old, change.new));
}

const OF_FIELD = "field:";

function fieldChangesOfOperation({ record_id, items }: HistoryOperation): FieldChange[] {
  return items.flatMap((item) => {
    const isOfField = item.field_key.startsWith(OF_FIELD);
    const [before, after] = [settingsIn(item.before), settingsIn(item.after)];
    const fieldType = item.field_type ?? textIn(before, "field_type") ?? textIn(after, "field_type");
    if (!isOfField && isHidden(item, fieldType)) return [];
    const kind = !after ? "field_delete" : before ? "field_update" : "field_create";
    return [
      {
        recordId: record_id,
        fieldId: isOfField ? item.field_key.slice(OF_FIELD.length) : item.field_key,
        fieldName: item.field_name ?? textIn(before, "name") ?? textIn(after, "name"),
        fieldType,
        changeKind: isOfField ? kind : null,
        old: item.before,
        new: item.after,
      },
    ];
  });
}

/** The place of a record, and what the table notes by itself at every change, tell nobody anything. */
function isHidden({ field_key }: HistoryItem, fieldType: string | null): boolean {
  const type = normalizeFieldType(fieldType);
  return field_key.startsWith("_") || (type !== undefined && isSystemField(type));
}

const settingsIn = (value: unknown) => (isRecord(value) ? value : undefined);

const textIn = (settings: Readonly<Record<string, unknown>> | undefined, name: string) =>
  typeof settings?.[name] === "string" ? settings[name] : null;

export function valuesEqual(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (typeof one !== "object" || typeof other !== "object" || one === null || other === null) return false;
  if (Array.isArray(one) !== Array.isArray(other)) return false;
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every(
      (name) =>
        Object.hasOwn(other, name) &&
        valuesEqual(one[name as keyof typeof one], other[name as keyof typeof other]),
    )
  );
}

/** The field as its changes shall be shown, also when it has gone since. */
export function fieldOfChange(
  change: FieldChange,
  fields: readonly TableField[],
): ShownField & { name: string } {
  const known = fields.find(({ id }) => id === change.fieldId);
  if (known) return known;
  const field_type = normalizeFieldType(change.fieldType) ?? "text";
  return { field_type, options: {}, name: change.fieldName ?? change.fieldId };
}

/** A mark that was taken away says so, while it shows nothing in its cell. */
export const formatHistoryCellValue = (
  value: unknown,
  field: ShownField,
  words: CellWords,
  format: typeof formatCellDisplayText = formatCellDisplayText,
): string => (value === false ? "✗" : format(value as CellValue | null | undefined, field, words));

export interface ChangeSummary {
  fieldId: string;
  fieldName: string;
  oldText: string;
  newText: string;
}

const SUMMARIES = 3;

/** What has become of one record, in a few words. */
export function buildRecordChangeSummaries(
  recordId: string,
  group: OperationGroup | undefined,
  fields: readonly TableField[],
  words: CellWords,
  limit = SUMMARIES,
): ChangeSummary[] {
  const own = group?.changes.filter((change) => change.recordId === recordId && !change.changeKind) ?? [];
  return own.slice(0, limit).map((change) => {
    const field = fieldOfChange(change, fields);
    const textOf = (value: unknown) =>
      formatHistoryCellValue(value, field, { emptyLabel: "-", ...words }, compactCellValue);
    return {
      fieldId: change.fieldId,
      fieldName: field.name,
      oldText: textOf(change.old),
      newText: textOf(change.new),
    };
  });
}
