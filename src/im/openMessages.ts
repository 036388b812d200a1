import { openOrganization } from "#src/accounts/openOrganization.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";

/** As in the rail. */
export const MESSAGES = "messages";

export function openMessages(): void {
  useSettingsSpaceStore.getState().closeSettings();
  useMainNavStore.getState().setCurrentTab(MESSAGES);
}

/**
 * From anywhere, also before the conversations have loaded, and from another organisation. False for whoever isn't in it,
 * or not any more.
 */
export async function openConversation(conversationId: string, messageId?: number): Promise<boolean> {
  const { useIMStore } = await import("./useIMStore.ts");
  const { ensureConversation } = useIMStore.getState();
  const conversation = await ensureConversation(conversationId).catch(() => undefined);
  if (!conversation) return false;
  // whoever rather stays where they are knows of it
  if (!(await openOrganization(conversation.organization_id))) return true;
  const isThere = await chooseConversation(conversationId, messageId);
  if (isThere) openMessages();
  return isThere;
}

/** The messages show this one, whenever the person looks at them. */
export async function chooseConversation(conversationId: string, messageId?: number): Promise<boolean> {
  const { useIMStore } = await import("./useIMStore.ts");
  const { ensureConversation, setCurrentConversation, navigateToMessage } = useIMStore.getState();
  try {
    await ensureConversation(conversationId);
  } catch {
    return false;
  }
  if (messageId) void navigateToMessage(conversationId, messageId);
  else setCurrentConversation(conversationId);
  return true;
}
