import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import type { IMMessage } from "../model/messages.ts";

/** What stands in the place of a recalled message: who took it back. */
export function useRecalledWords({ sender_id, sender_name, metadata }: IMMessage): string {
  const { t } = useTranslation("kivchat");
  const { id, name } = metadata.recalled_by ?? { id: sender_id, name: sender_name };
  const isOwn = useAuthStore((state) => state.user?.id === id);
  return isOwn
    ? t("youRecalledMessage", "你撤回了一条消息")
    : t("messageRecalled", "{{name}} 撤回了一条消息", { name: name || id });
}
