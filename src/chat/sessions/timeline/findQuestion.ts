import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { loadMoreMessages } from "../messageLoading.ts";
import { goingMessages, isOwnWord } from "./goingMessages.ts";

/** What the person had said before this answer. It may stand further up than the window has loaded. */
export async function findQuestion(sessionId: string, answerId: string): Promise<ChatMessage | undefined> {
  for (let known = -1; ;) {
    const messages = useChatStore.getState().messagesBySessionId[sessionId] ?? [];
    const question =
      goingMessages(messages, answerId, "before").find(isOwnWord) ??
      // a run that began by itself answers the person's last word
      messages
        .slice(
          0,
          messages.findIndex(({ id }) => id === answerId),
        )
        .findLast(isOwnWord);
    if (question || messages.length <= known) return question;
    known = messages.length;
    await loadMoreMessages(sessionId);
  }
}
