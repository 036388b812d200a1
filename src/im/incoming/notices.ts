import { IM_LIMITS, type MentionNote, type UnreadUpdate } from "#protocol/api/im.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { delay } from "#src/services/flow.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { labelled } from "#src/services/phrases.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { READ_REPORT_MS } from "../model/constants.ts";
import { type IMConversation, isGroup } from "../model/conversations.ts";
import { buildIMPreviewText } from "../model/messages.ts";
import { isOnScreen, useIMStore } from "../useIMStore.ts";

/** How long a word is on the way between two windows. */
const ON_THE_WAY_MS = 1_000;

/**
 * Tells of a new message, unless the conversation is muted or on screen in any window: there it is read within a moment,
 * and this one hears of it.
 */
export async function notifyUnreadIMUpdate(update: UnreadUpdate): Promise<void> {
  const { conversation_id: conversationId, sender_id, sender_name = "", preview, message_id } = update;
  if (preview === undefined || sender_id === accounts().userId() || isRead(conversationId, message_id))
    return;
  const isSameAccount = watchAccount();
  const conversation = find(conversationId);
  if (!conversation || conversation.is_muted) return;
  // whoever is called in a group hears it from the server
  if (update.mention && isGroup(conversation)) return;
  await delay(timeToRead(conversation) + ON_THE_WAY_MS);
  const latest = find(conversationId);
  // a newer one tells of itself, and one that was recalled says nothing any more
  const lastId = Number(latest?.last_message_reference?.norvane_message_id ?? 0);
  if (!isSameAccount() || !latest || lastId !== (message_id ?? lastId)) return;
  if (isRead(conversationId, message_id)) return;
  await loadTexts(["kivchat"]);
  const { last_message_type: type, last_message_preview: shown, last_message_card: card } = latest;
  const words = buildIMPreviewText(type, shown, card);
  notificationEmitter.imMessage({
    // one of two people bears the other one's name
    title: latest.name || sender_name,
    body: isGroup(latest) && sender_name ? labelled(sender_name, words) : words,
    conversationId,
    organizationId: latest.organization_id,
    sessionId: update.session_id,
  });
}

/** The server has put it into the bell, where it stays until it is read: as it is by whoever sees the message now. */
export async function settleMention(note: MentionNote): Promise<void> {
  await delay(ON_THE_WAY_MS);
  if (isRead(note.conversation_id, note.message_id))
    notificationEmitter.conversationIsRead(note.conversation_id);
}

const find = (conversationId: string) =>
  useIMStore.getState().conversations.find(({ id }) => id === conversationId);

function isRead(conversationId: string, messageId = 0): boolean {
  const conversation = find(conversationId);
  const isBeforeTheUser = isOnScreen(conversationId) && document.hasFocus();
  return isBeforeTheUser || (conversation?.read_seq ?? -1) >= messageId;
}

const timeToRead = (conversation: IMConversation) =>
  isGroup(conversation) && conversation.member_count > IM_LIMITS.quietGroup
    ? READ_REPORT_MS.quiet
    : READ_REPORT_MS.usual;
