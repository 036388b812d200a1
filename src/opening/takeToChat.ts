import { chatActions } from "#src/chat/runtime/chatActions.ts";
import i18n from "#src/services/i18n.ts";
import { isConversationScopeKey, scopeSessionId } from "#src/shell/conversationScopes.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { type OpenTab, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { resolveActiveSpaceTarget } from "#src/spaces/activeSpace.ts";
import { useSpaceListStore } from "#src/spaces/useSpaceListStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { resolveSpaceTabScopeKey } from "./tabScopes.ts";

/**
 * The scope of the composer that gets what somebody adds from here. In Drive, on a project's page and beside messages
 * nobody talks to an agent: there the person is taken to the task that they were at, and the thing stands open beside
 * it. Nothing while there is no task to go to.
 */
export function takeToChat(tab: OpenTab, tabScopeKey: string): string | null {
  if (isConversationScopeKey(tabScopeKey)) return tabScopeKey;
  const { spaceId } = resolveActiveSpaceTarget();
  if (!spaceId) {
    toast.info(i18n.t("chat:resourceLink.noSpace", "当前无工作空间上下文，无法在工作空间内打开"));
    return null;
  }
  // a project's page shows, and behind it another space may be open
  if (useSpaceStore.getState().selectedSpace?.id !== spaceId)
    useSpaceListStore.getState().selectSpaceBySpaceId(spaceId);
  const scopeKey = resolveSpaceTabScopeKey(spaceId);
  useSpaceContextTabsStore.getState().openResourceTab(scopeKey, tab);
  useMainNavStore.getState().setCurrentTab("agent");
  workbench().revealConversation(scopeKey);
  requestAnimationFrame(() => chatActions().focusComposer(scopeSessionId(scopeKey)));
  return scopeKey;
}
