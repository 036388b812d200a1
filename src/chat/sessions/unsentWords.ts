import { isBlank, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { shorten } from "#protocol/shorten.ts";

const LENGTH = 200;

/** What waits unsent in a composer that isn't on screen; empty for files alone, null where nothing waits. */
export const useUnsentWords = (scopeKey: string, isOnScreen: boolean): string | null =>
  useComposerContent(scopeKey, (content) => {
    const message = isBlank(content) ? content.returned.at(-1) : content;
    return isOnScreen || !message ? null : shorten(message.text.trim(), LENGTH);
  });
