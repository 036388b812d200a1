import type { RecordRefusal } from "#protocol/api/table.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { shorten } from "#protocol/shorten.ts";
import { ApiError } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import type { ChangeAnswer } from "#src/tables/data/types.ts";
import { formatCellDisplayText } from "./cellDisplay.ts";
import { memberNames } from "./members.ts";
import { lostWords } from "#src/ui/lostWords.ts";
import { toast } from "#src/ui/toast.tsx";

/** What people hear of their changes. */

const CONFLICT_MS = 6_000;
const SHOWN_LETTERS = 300;
/** Refusals for which no sign can stand at the cell, as it has gone. */
const GONE = new Set<string>(["RECORD_GONE", "FIELD_GONE"]);

/** Says that somebody has deleted the record or the field meanwhile, and what would have come to stand there. */
export const tellCellGone = (words = "") =>
  toast.warning(i18n.t("table:grid.cellGone", "您编辑的单元格已被删除"), words ? lostWords(words) : {});

/**
 * Tells whom a change overwrote, and what the server didn't take. What wasn't written keeps a sign at its cell; who may
 * no longer see that finds what they had `typed` in the notice.
 */
export function tellChange(
  change: Promise<ChangeAnswer>,
  typed = "",
  fields: readonly TableField[] = [],
): void {
  change.then(
    ({ refused, conflicts }) => {
      const [first] = refused;
      if (first && typed && GONE.has(first.code)) toast.error(first.message, lostWords(typed));
      else if (first) tellRefusal(first);
      tellConflicts(conflicts, fields);
    },
    (error: unknown) => toast.error(failureText(error, notSaved()), typed ? lostWords(typed) : {}),
  );
}

const notSaved = () => i18n.t("table:error.cellUpdateFailed", "单元格保存失败");

/** Changes wait for room: until then nothing else says that they aren't saved. */
export function tellDiskFull(error: unknown): void {
  if (error instanceof ApiError && error.code === "DISK_FULL")
    toast.error(failureText(error, notSaved()), { id: "disk-full" });
}

/** The cell itself bears a sign with what the person wrote. */
export const tellRefusal = ({ message }: Pick<RecordRefusal, "message">) =>
  toast.error(notSaved(), { id: "cell-refused", description: message });

/** Somebody's words, as many as a notice has room for. */
const inShort = (words: string) => shorten(words, SHOWN_LETTERS);

/** Tells the person of conflicts, with what the others had written, as far as it is known which `fields` that are. */
export function tellConflicts(
  conflicts: ChangeAnswer["conflicts"],
  fields: readonly TableField[] = [],
): void {
  if (conflicts.length === 0) return;
  const words = { language: i18n.language, userDisplayNameById: memberNames() };
  const theirs = conflicts.flatMap(({ field_id, current }) => {
    const field = fields.find(({ id }) => id === field_id);
    return (field && formatCellDisplayText(current, field, words)) || [];
  });
  const value = inShort(theirs.join(" · "));
  toast({
    id: "table-conflict",
    variant: "warning",
    title: i18n.t("table:collab.conflictDetected", "其他人刚改过这里，已保存你的内容"),
    ...(value && { description: i18n.t("table:collab.conflictWas", "其他人写的是：{{value}}", { value }) }),
    duration: CONFLICT_MS,
  });
}
