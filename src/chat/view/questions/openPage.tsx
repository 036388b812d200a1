import { ExternalLink } from "lucide-react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { noteBarrierTab } from "#src/chat/runtime/answerQuestion.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { canShowWebPages, openWebTab } from "#src/opening/webTabs.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { Button } from "#src/ui/button.tsx";

/** Leads to the page that doesn't let the agent in, where its person signs in or shows that they are one. */
export function OpenPage({ sessionId, url }: { sessionId: string; url: string }) {
  const { t } = useTranslation("chat");
  const show = () => {
    if (!canShowWebPages()) return void norvane()?.openExternal?.(url);
    const scopeKey = conversationScopeKey(sessionId);
    const { tabId } = useChatStore.getState().pendingAskUserBySessionId[sessionId]?.accessBarrierMeta ?? {};
    const tabKey = tabId && contextRegistry.buildTabKey("kivweb", tabId);
    if (!tabKey || !tabScope(scopeKey).order.includes(tabKey))
      return noteBarrierTab(sessionId, openWebTab(scopeKey, url));
    useSpaceContextTabsStore.getState().setActiveKey(scopeKey, tabKey);
    workbench().revealTabScope(scopeKey);
  };
  return (
    <Button size="small" className="mb-2" icon={<ExternalLink size={14} />} onClick={show}>
      {t("accessBarrier.open", "打开网页")}
    </Button>
  );
}
