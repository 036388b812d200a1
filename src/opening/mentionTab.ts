/*
 * Adds what a tab shows to a conversation as a reference and confirms it with a toast. It stops
 * silently where the tab yields no attachment or `takeToChat` no conversation.
 */
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import i18n from "#src/services/i18n.ts";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { toast } from "#src/ui/toast.tsx";
import { takeToChat } from "./takeToChat.ts";

/** Points the agent to what an open tab shows, with the next message. */
export function mentionTab(tab: ContextTabItem, { spaceId, tabScopeKey }: TabContext): void {
  const attachment = contextRegistry.buildContextAttachment(tab);
  if (!attachment) return;
  // Comes after the attachment check, so a tab that can't be referenced takes nobody to a chat.
  const scopeKey = takeToChat(tab, tabScopeKey);
  if (!scopeKey) return;
  const { refType, ...reference } = attachment;
  addContextRef(scopeKey, {
    id: `${refType}:${reference.resourceId}`,
    type: refType,
    tabType: tab.type,
    ...(spaceId && { spaceId }),
    ...reference,
  });
  tellMentioned(reference.label);
}

/**
 * Exported, so the same confirmation can be shown elsewhere.
 */
export const tellMentioned = (description: string) =>
  toast.success(i18n.t("context:tab.menu.addToChatSuccess", "已加入对话"), { description });
