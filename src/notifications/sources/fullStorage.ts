/*
 * Warns by a toast, with a Chinese text as fallback.
 */
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

export function showFullStorageNotice(): void {
  toast.warning(i18n.t("common:localStorage.full", "本机存储空间已满：新的设置和草稿只保留到窗口关闭"));
}
