import { CHAT, type UpdateSessionRequest } from "#protocol/api/chat.ts";
import { forgetTitleWish, triggerTitleGeneration } from "#src/chat/runtime/titles.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { noteListChange } from "./lists/listChanges.ts";
import { isOwnWord } from "./timeline/goingMessages.ts";

const READ_FOR_TITLE = 50;

/** Renames a session. Fails like the request; a name of nothing but blanks is none. */
export async function renameSession(sessionId: string, title: string): Promise<void> {
  const name = title.trim();
  if (!name) throw new Error("Session title cannot be empty");
  await update(sessionId, { title: name });
}

/** A pinned session stands above the others. Fails like the request. */
export const setSessionPinned = (sessionId: string, is_pinned: boolean): Promise<void> =>
  update(sessionId, { is_pinned });

/** Who answers from the next message on. Fails like the request. */
export const patchSessionAgent = (sessionId: string, agent_id: string): Promise<void> =>
  update(sessionId, { agent_id });

/** Names a session after its first message. False when there is none. */
export function generateTitle(sessionId: string): boolean {
  const messages = useChatStore.getState().messagesBySessionId[sessionId] ?? [];
  const userMessage =
    messages.find((message) => isOwnWord(message) && message.content?.trim())?.content ?? "";
  return triggerTitleGeneration({ sessionId, userMessage });
}

/**
 * What the session was named after has been taken back: it is named after what the server has of it now. Without a
 * message it stays as it is, and the next one names it.
 */
export async function nameAnew(sessionId: string): Promise<void> {
  forgetTitleWish(sessionId);
  const [userMessage = ""] = await readLastWords(sessionId).catch(() => []);
  triggerTitleGeneration({ sessionId, userMessage });
}

/** Has a session named after what the person wrote last, whatever it was called. Fails like the requests. */
export async function regenerateTitle(sessionId: string): Promise<void> {
  const user_message = (await readLastWords(sessionId)).toReversed().join("\n\n");
  if (user_message)
    await apiService.call(CHAT.GENERATE_TITLE(sessionId), { body: { user_message, force: true } });
}

/** Oldest first. An agent may have written hundreds of messages since. */
async function readLastWords(sessionId: string): Promise<string[]> {
  for (let before: string | undefined; ;) {
    const query = { limit: READ_FOR_TITLE, ...(before && { before }) };
    const { messages, has_more } = await apiService.call(CHAT.MESSAGES(sessionId), { query });
    const words = messages.filter(isOwnWord).flatMap(({ content }) => content?.trim() || []);
    if (words.length > 0 || !has_more) return words;
    before = messages[0]?.id;
  }
}

async function update(sessionId: string, body: UpdateSessionRequest): Promise<void> {
  const isSameAccount = watchAccount();
  const session = await apiService.call(CHAT.UPDATE(sessionId), { method: "PUT", body });
  // a list that is on its way may lack it: an old session comes along only while it is pinned
  if (body.is_pinned !== undefined) noteListChange();
  const { getSessionById, upsertSessionInSpace } = useChatStore.getState();
  // it may have left the list meanwhile
  if (isSameAccount() && getSessionById(sessionId)) upsertSessionInSpace(session.space_id, session);
}
