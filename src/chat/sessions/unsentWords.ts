import { isBlank, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { shorten } from "#protocol/shorten.ts";
import { listKeptDrafts } from "#src/services/keptDrafts.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { refreshSession } from "./sessionLists.ts";

const LENGTH = 200;

/** What waits unsent in a composer that isn't on screen; empty for files alone, null where nothing waits. */
export const useUnsentWords = (scopeKey: string, isOnScreen: boolean): string | null =>
  useComposerContent(scopeKey, (content) => {
    const message = isBlank(content) ? content.returned.at(-1) : content;
    return isOnScreen || !message ? null : shorten(message.text.trim(), LENGTH);
  });

/** An old task in which words wait stands in its list, however many newer ones come first. */
export async function listUnsentTasks(): Promise<void> {
  for (const { kind, id } of listKeptDrafts()) {
    const sessionId = kind === "composer" && scopeSessionId(id);
    if (sessionId && !useChatStore.getState().getSessionById(sessionId)) await refreshSession(sessionId);
  }
}
