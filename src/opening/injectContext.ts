import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import i18n from "#src/services/i18n.ts";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { isDraftScopeKey } from "#src/shell/conversationScopes.ts";
import type { OpenTab } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { takeToChat } from "./takeToChat.ts";

/**
 * Points the agent to something with the next message, from wherever the person is. The tab is what they look at: it
 * comes along to the task. False where there is none to go to, which they are told.
 */
export function injectContextIntoChat(
  ref: ComposerContextRef,
  { tab, tabScopeKey }: { tab: OpenTab; tabScopeKey: string },
): boolean {
  const scopeKey = takeToChat(tab, tabScopeKey);
  if (!scopeKey) return false;
  if (!addContextRef(scopeKey, ref)) return false;
  tellAdded(ref.label, { tabScopeKey, scopeKey });
  return true;
}

/** The same for what an open tab shows; false also where no agent can be pointed to it, or not yet. */
export function mentionTab(tab: ContextTabItem, { spaceId, tabScopeKey }: TabContext): boolean {
  const ref = refOfTab(tab, namedSpace(spaceId));
  return ref !== undefined && injectContextIntoChat(ref, { tab, tabScopeKey });
}

export interface NamedSpace {
  id: string;
  name?: string | undefined;
}

/** The workspace of a tab; a Drive has none. */
export const namedSpace = (spaceId: string | null): NamedSpace | undefined =>
  useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);

/** A reference to a tab; nothing for one that no agent can be pointed to, or not yet. */
export function refOfTab(tab: ContextTabItem, space: NamedSpace | undefined): ComposerContextRef | undefined {
  const attachment = contextRegistry.buildContextAttachment(tab);
  if (!attachment) return undefined;
  const { refType, ...reference } = attachment;
  return {
    id: `${refType}:${reference.resourceId}`,
    type: refType,
    tabType: tab.type,
    ...(space?.id && { spaceId: space.id }),
    ...(space?.name && { spaceName: space.name }),
    ...reference,
  };
}

/** Says what was added to the conversation: whoever was taken elsewhere reads where they are now. */
export function tellAdded(
  description: string,
  { tabScopeKey, scopeKey }: { tabScopeKey: string; scopeKey: string },
): void {
  const isNewTask = scopeKey !== tabScopeKey && isDraftScopeKey(scopeKey);
  toast.success(
    isNewTask
      ? i18n.t("context:tab.menu.addToChatNewTaskSuccess", "已创建新任务并加入引用")
      : i18n.t("context:tab.menu.addToChatSuccess", "已加入对话"),
    { description },
  );
}
