/*
 * Reports the outcome of a clear as a toast, and logs failures as well. It uses the i18n instance
 * directly, since these functions run in callbacks, where hooks can't be called.
 */
import { failureText } from "#src/services/failureText.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("StorageManager");

/**
 * Zero bytes gets a neutral message instead of a success.
 */
export function tellCleared(freedBytes: number): void {
  if (freedBytes > 0)
    toast.success(i18n.t("storage-manager:cleared", "已释放 {{size}}", { size: formatFileSize(freedBytes) }));
  else toast.info(i18n.t("storage-manager:nothingCleared", "没有可以清理的内容"));
}

export function tellFailure(error: unknown): void {
  log.warn("not cleared:", error);
  toast.error(failureText(error, i18n.t("storage-manager:errors.clearFailed", "清理失败")));
}
