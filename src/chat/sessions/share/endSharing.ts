import type { ChatSession } from "#protocol/api/chat.ts";
import { SESSION_SHARE } from "#protocol/api/sessionShare.ts";
import { setSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { notify } from "#src/ui/notify.ts";
import { canShareSession } from "../shareSession.tsx";

/**
 * Ends sharing before a task is archived: colleagues would go on with it where its owner no longer looks. False when
 * the owner keeps it as it is. Fails like the requests.
 */
export async function endSharing(session: ChatSession): Promise<boolean> {
  if (!canShareSession(session)) return true;
  const { shares } = await apiService.call(SESSION_SHARE.LIST, { query: { session_id: session.id } });
  const inForce = shares.filter(({ status }) => status !== "revoked");
  if (inForce.length === 0) return true;
  const isWanted = await notify.confirm({
    title: i18n.t("chat:session.archiveSharedTitle", "停止共享并归档？"),
    description: i18n.t("chat:session.archiveSharedConfirm", "该任务正在共享中，是否停止共享并归档？"),
    confirmLabel: i18n.t("chat:sessionMenu.archive", "归档"),
  });
  if (!isWanted) return false;
  for (const { id } of inForce)
    setSessionShare(await apiService.call(SESSION_SHARE.END(id), { method: "DELETE" }));
  return true;
}
