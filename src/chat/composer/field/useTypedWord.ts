import { useState } from "react";
import { type Mention, mentionAt } from "#src/ui/mention.ts";
import { slashAt } from "../slash/listSlashOptions.ts";

/** What somebody looks for at the caret: something to point the agent to ("@"), or a command ("/"). */
export function useTypedWord(text: string) {
  /** Known as long as somebody types: a draft that ends with an "@" opens no list. */
  const [caret, setCaret] = useState<number | null>(null);
  const [dismissedAt, setDismissedAt] = useState<number | null>(null);
  const word = caret === null ? null : wordAt(text, caret);
  const isWanted = word !== null && word.at !== dismissedAt;
  return {
    caret,
    mention: isWanted && text[word.at] === "@" ? word : null,
    command: isWanted && text[word.at] === "/" ? word : null,
    dismiss: () => setDismissedAt(word?.at ?? null),
    follow: {
      typed(field: HTMLTextAreaElement) {
        setCaret(field.selectionStart);
        if (!wordAt(field.value, field.selectionStart)) setDismissedAt(null);
      },
      moved: (field: HTMLTextAreaElement) =>
        setCaret((known) => (known === null ? null : field.selectionStart)),
      left: () => setCaret(null),
    },
  };
}

export type TypedWord = ReturnType<typeof useTypedWord>;

const wordAt = (text: string, caret: number): Mention | null =>
  mentionAt(text, caret) ?? slashAt(text, caret);

/** Replaces a word as if typed, so that undo still knows the text. */
export function replaceWord({ at }: Mention, caret: number | null, replacement: string): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement)) return;
  field.setSelectionRange(at, caret);
  if (replacement) document.execCommand("insertText", false, replacement);
  else document.execCommand("delete");
}
