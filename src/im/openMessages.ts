import { openOrganization } from "#src/accounts/openOrganization.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import type { IMConversation } from "./model/conversations.ts";

const log = createLogger("KivChat");

/** The name of the messages' page, as in the rail. */
export const MESSAGES = "messages";

export function openMessages(): void {
  useSettingsSpaceStore.getState().closeSettings();
  useMainNavStore.getState().setCurrentTab(MESSAGES);
}

/**
 * Opens a conversation from anywhere, also before the conversations have loaded, and from another organisation. False
 * for whoever isn't in it, or not any more.
 */
export async function openConversation(conversationId: string, messageId?: number): Promise<boolean> {
  const conversation = await findConversation(conversationId);
  if (!conversation) return false;
  // whoever rather stays where they are knows of it
  if (!(await openOrganization(conversation.organization_id))) return true;
  const isThere = await chooseConversation(conversationId, messageId);
  if (isThere) openMessages();
  return isThere;
}

/**
 * Opens a conversation for a place that may lead to one from which its person has gone since: a notice, or what was
 * found.
 */
export async function openConversationOrTell(
  conversationId: string | null,
  messageId?: number,
): Promise<void> {
  if (conversationId && (await openConversation(conversationId, messageId))) return;
  await loadTexts(["globalSearch"]);
  toast.error(
    i18n.t("globalSearch:navigate.imNotFound", "该 IM 会话不在当前列表中（可能正在加载或已被删除）"),
  );
}

/** The messages show this one, whenever the person looks at them. */
export async function chooseConversation(conversationId: string, messageId?: number): Promise<boolean> {
  if (!(await findConversation(conversationId))) return false;
  const { useIMStore } = await import("./useIMStore.ts");
  const { setCurrentConversation, navigateToMessage } = useIMStore.getState();
  if (messageId) void navigateToMessage(conversationId, messageId);
  else setCurrentConversation(conversationId);
  return true;
}

async function findConversation(conversationId: string): Promise<IMConversation | undefined> {
  const { useIMStore } = await import("./useIMStore.ts");
  try {
    return await useIMStore.getState().ensureConversation(conversationId);
  } catch (error) {
    log.warn("a conversation can't be opened:", conversationId, error);
    return undefined;
  }
}
