import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { revealConversation } from "./viewMode.ts";

/** Below the files of somebody who sees nothing else: their agent can't go on without them. */
export function WaitingNotice({ scopeKey }: { scopeKey: string }) {
  const { t } = useTranslation(["chat", "sidebar"]);
  const isWaiting = useChatStore(
    ({ currentSessionId: id, pendingApprovalBySessionId, pendingAskUserBySessionId }) =>
      id !== null && Boolean(pendingApprovalBySessionId[id] ?? pendingAskUserBySessionId[id]),
  );
  if (!isWaiting) return null;
  return (
    <div className="border-t border-line p-2">
      <StatusNotice
        tone="warning"
        title={t("sessionList.waiting", "Agent 在等你")}
        actions={
          <Button onClick={() => revealConversation(scopeKey)}>
            {t("sidebar:viewMode.both", "对话和文件")}
          </Button>
        }
      />
    </div>
  );
}
