import { SESSION_SHARE, type SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

/** A task of one's own begins with what a colleague's has said so far, and opens. */
export async function forkSharedTask({ id }: SessionShareDetail, workspaceId: string): Promise<void> {
  try {
    const copy = await apiService.call(SESSION_SHARE.FORK(id), { body: { workspace_id: workspaceId } });
    await enterChatSession(copy.space_id, copy.id, { organizationId: copy.organization_id });
  } catch (error) {
    toast.error(failureText(error, i18n.t("kivchat:sharedTaskCard.copyFailed", "复制任务失败，请稍后重试")));
  }
}
