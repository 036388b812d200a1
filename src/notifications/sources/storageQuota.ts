/*
 * Turns quota warnings into toasts, remembering the highest rank shown while the window lives.
 * After "critical" (3), a "warning" (2) stays silent.
 */
import type { StorageQuotaWarning } from "#src/services/directUpload.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

const RANKS: Record<string, number> = { info: 1, warning: 2, critical: 3 };

let shownRank = 0;

/** Tells that the storage fills up, once for each level that it reaches. */
export function showStorageQuotaNotice({ level, usage_percent }: StorageQuotaWarning): void {
  // An unknown level ranks 0 and is never shown; the own-property check keeps inherited names such
  // as "toString" from passing as levels.
  const rank = Object.hasOwn(RANKS, level) ? RANKS[level]! : 0;
  if (rank <= shownRank) return;
  shownRank = rank;
  const percent = Math.round(usage_percent);
  if (level === "critical")
    toast.error(
      i18n.t("chat:upload.quotaCritical", {
        percent,
        defaultValue: "存储空间已使用 {{percent}}%，即将达到上限，请尽快清理或升级",
      }),
    );
  else if (level === "warning")
    toast.warning(
      i18n.t("chat:upload.quotaWarning", {
        percent,
        defaultValue: "存储空间已使用 {{percent}}%，请及时清理",
      }),
    );
  else toast.info(i18n.t("chat:upload.quotaInfo", { percent, defaultValue: "存储空间已使用 {{percent}}%" }));
}
