import { UNDO_REDO } from "#protocol/api/table.ts";
import type { RecordDeletedNotice } from "#protocol/tables/liveTable.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { listed } from "#src/services/phrases.ts";
import { lostWords } from "#src/ui/lostWords.ts";
import { toast, type ToastOptions } from "#src/ui/toast.tsx";
import { formatCellDisplayText } from "../cellDisplay.ts";
import type { LostCell } from "../types.ts";
import { judgeReturn, type LiveWrite, type refusedOf, type ReturnOutcome } from "./unsentEdits.ts";

/** What people hear of edits that didn't last, since others were at work in the same place. */

const NOTICE_MS = 6_000;
const OLDEST_MS = 5 * 60_000;
const AHEAD_MS = 30_000;
const MOST_NAMES = 3;

type Names = Readonly<Record<string, string>>;

/** `lost`: what the person wrote, where it stands nowhere else any more. */
const warn = (title: string, lost?: Partial<ToastOptions>) =>
  toast({ variant: "warning", title, duration: NOTICE_MS, ...lost });

/** `known` are the fields as they were when the person edited them. */
export function tellReturn(
  { overwritten, kept, inDeletedFields, inDeletedRecords }: ReturnOutcome,
  known: readonly TableField[],
  names: Names,
): void {
  const { t } = i18n;
  if (overwritten.length > 0) {
    const discarded = t("table:collab.conflictDiscarded", "重新连接后，与他人冲突而未保存的修改：{{count}}", {
      count: overwritten.length,
    });
    const replayed =
      kept > 0 ? t("table:collab.conflictReplayedSuffix", "，已同步的修改：{{count}}", { count: kept }) : "";
    warn(`${discarded}${replayed}`);
  }
  tellDeletedFields(inDeletedFields, known, names);
  const [first] = inDeletedRecords;
  if (first) void tellDeletedRecord(first.recordId, lostCells(inDeletedRecords, known, names));
}

export function tellDeletedFields(
  cells: readonly LostCell[],
  known: readonly TableField[],
  names: Names,
): void {
  if (cells.length > 0) warn(deletedFieldsText(cells, known), lostCells(cells, known, names));
}

export const overwrittenText = () => i18n.t("table:collab.overwritten", "其他人也改了这里，你的内容未保存");

/**
 * Tells a person who may only read by now what they wrote before they heard of it: it is nowhere but in this notice.
 */
export function tellRefused(
  writes: readonly LiveWrite[],
  fields: readonly TableField[],
  names: Names,
  title = i18n.t("common:collab.statusEditsRefused", "仅可查看，你的修改未保存"),
): void {
  if (writes.length === 0) return;
  // they may only have moved, emptied or deleted something
  const { overwritten } = judgeReturn(writes, { has: () => true, cell: () => undefined }, fields);
  warn(title, lostCells(overwritten, fields, names));
}

/** The table was closed to them meanwhile, and the server has taken the others. */
export function tellNotTaken(
  refused: ReturnType<typeof refusedOf>,
  fields: readonly TableField[],
  names: Names,
): void {
  for (const [message, cells] of Map.groupBy(refused, (cell) => cell.message))
    warn(message, lostCells(cells, fields, names));
}

/** Says them, and copies them, for as long as the person leaves the notice there. Nothing where no words are lost. */
function lostCells(
  lost: readonly LostCell[],
  fields: readonly TableField[],
  userDisplayNameById: Names,
): Partial<ToastOptions> | undefined {
  const words = { language: i18n.language, userDisplayNameById };
  const records = Map.groupBy(lost, ({ recordId }) => recordId);
  const lines = [...records.values()]
    .map((cells) =>
      fields.flatMap((field) => {
        const cell = cells.find(({ fieldId }) => fieldId === field.id);
        return cell && !isSystemField(field.field_type)
          ? formatCellDisplayText(cell.value, field, words) || []
          : [];
      }),
    )
    .filter((line) => line.length > 0);
  if (lines.length === 0) return undefined;
  const text = lines.map((line) => line.join("\t")).join("\n");
  const shown = lines.map((line) => line.join(", ")).join(" · ");
  return lostWords(shown, text);
}

function deletedFieldsText(cells: readonly LostCell[], known: readonly TableField[]): string {
  const { t } = i18n;
  const ids = [...new Set(cells.map(({ fieldId }) => fieldId))];
  const names = known.filter(({ id }) => ids.includes(id)).map(({ name }) => name);
  const [firstName] = names;
  const count = ids.length;
  if (firstName === undefined)
    return t("table:collab.staleFieldEdit", "被他人删除的字段：{{count}}，相关修改未保存", { count });
  if (count <= MOST_NAMES)
    return t("table:collab.staleFieldEditNamed", "「{{fieldNames}}」已被他人删除，相关修改未保存", {
      fieldNames: listed(names),
    });
  return t(
    "table:collab.staleFieldEditTruncated",
    "「{{firstName}}」等 {{count}} 个字段已被他人删除，相关修改未保存",
    { firstName, count },
  );
}

async function tellDeletedRecord(recordId: string, lost?: Partial<ToastOptions>): Promise<void> {
  const history = await apiService
    .call(UNDO_REDO.RECORD_HISTORY(recordId), { query: { limit: 1 } })
    .catch(() => undefined);
  tellDeletedBy(history?.operations[0]?.user.name ?? "", lost);
}

export function tellDeletedBy(name: string, lost?: Partial<ToastOptions>): void {
  const { t } = i18n;
  const deletedBy = name || t("table:collab.otherCollaborator", "其他协作者");
  warn(
    t("table:collab.recordDeletedEditDiscarded", "该记录已被{{deletedBy}}删除，您刚才的修改未保存", {
      deletedBy,
    }),
    lost,
  );
}

/** Reads those notices that are new and meant for this person; adds them to `seen`. */
export function parseRecordDeletedNotices(
  raw: unknown,
  editorId: string,
  seen: Set<string>,
  now = Date.now(),
): RecordDeletedNotice[] {
  if (!Array.isArray(raw)) return [];
  return raw.flatMap((item: Partial<RecordDeletedNotice> | null): RecordDeletedNotice[] => {
    if (typeof item !== "object" || item === null || Array.isArray(item)) return [];
    const {
      event_id,
      record_id,
      target_editor_id,
      deleted_by_id = "",
      deleted_by_name = "",
      created_at,
    } = item;
    const isOfThisPerson =
      typeof event_id === "string" && typeof record_id === "string" && target_editor_id === editorId;
    if (!isOfThisPerson || typeof created_at !== "number" || seen.has(event_id)) return [];
    if (created_at < now - OLDEST_MS || created_at > now + AHEAD_MS) return [];
    seen.add(event_id);
    return [{ event_id, record_id, target_editor_id, deleted_by_id, deleted_by_name, created_at }];
  });
}
