import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { isFocusInUse, mayTakeFocus } from "#src/ui/focus.ts";

/** The person's next words go there, unless they write elsewhere by now; null for a new task. */
export function focusComposer(sessionId: string | null): void {
  if (mayTakeFocus()) findField("session-id", sessionId ?? "")?.focus();
}

/**
 * Puts a text in the place of what stands in the composer of this scope, so that undo takes it back: in one step with the
 * one before it where that `isCorrected` by it. False where it isn't on screen, or somebody types elsewhere.
 */
export function writeAsTyped(scopeKey: string, text: string, isCorrected = false): boolean {
  const field = findField("scope-key", scopeKey);
  if (!field || (field !== document.activeElement && isFocusInUse())) return false;
  field.focus();
  if (isCorrected) document.execCommand("undo");
  field.select();
  return document.execCommand("insertText", false, text);
}

/** Puts these behind what the person has written, with `gap` between them. */
export function writeBehind(scopeKey: string, words: string, gap = "\n\n"): void {
  const { text } = composerContent(scopeKey);
  const next = [text.trimEnd(), words].filter(Boolean).join(gap);
  if (!writeAsTyped(scopeKey, next)) changeComposer(scopeKey, { text: next });
}

const findField = (name: "session-id" | "scope-key", value: string) =>
  document.querySelector<HTMLTextAreaElement>(
    `[data-chat-input-textarea="true"][data-${name}="${CSS.escape(value)}"]`,
  );
