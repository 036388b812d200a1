import { useEffect, useEffectEvent } from "react";
import { composerContent, useComposerContent, writtenSince } from "#src/chat/runtime/composerState.ts";

/**
 * The composer's text as it stood there when Enter ended it. A new task becomes a conversation meanwhile, with a
 * composer of its own.
 */
let next: string | undefined;

/**
 * Whoever writes two messages at once ends the second one while the first is still on its way. It follows as soon as
 * that has arrived; who has written on by then finds a new line there, and ends it themselves.
 */
export function useNextMessage(scopeKey: string, onSend: () => void) {
  const isSending = useComposerContent(scopeKey, ({ attempt }) => attempt?.isOpen === true);
  const sendNext = useEffectEvent(() => {
    const { text, returned } = composerContent(scopeKey);
    if (text !== next || returned.length > 0) return;
    next = undefined;
    onSend();
  });
  useEffect(() => {
    if (!isSending) sendNext();
  }, [isSending]);

  /** Called at Enter: answers whether it has to wait, and the key makes a new line. */
  return ({ value, selectionStart, selectionEnd }: HTMLTextAreaElement): boolean => {
    const { attempt } = composerContent(scopeKey);
    const hasNext = writtenSince(attempt, value).trim() !== "";
    next = hasNext
      ? writtenSince(attempt, `${value.slice(0, selectionStart)}\n${value.slice(selectionEnd)}`)
      : undefined;
    return hasNext;
  };
}
