import { useState } from "react";
import { ContextRefIcon } from "../controls/contextRefIcon.tsx";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { useMentionable } from "../useMentionable.ts";
import { mentionAt } from "#src/ui/mention.ts";

/** What an "@" that somebody types offers: one of the things that stand open beside the conversation. */
export function useMentions({
  scopeKey,
  spaceId,
  text,
}: {
  scopeKey: string;
  spaceId: string;
  text: string;
}) {
  const refs = useMentionable(scopeKey, spaceId);
  /** Known as long as somebody types: a draft that ends with an "@" opens no list. */
  const [caret, setCaret] = useState<number | null>(null);
  const [dismissedAt, setDismissedAt] = useState<number | null>(null);
  const found = caret === null ? null : mentionAt(text, caret);
  const mention = found?.at === dismissedAt ? null : found;
  const fits = ({ label }: { label: string }) =>
    label.toLocaleLowerCase().includes(mention!.query.toLocaleLowerCase());

  return {
    entries: (mention ? refs.filter(fits) : []).map(({ id, type, label }) => ({
      id,
      label,
      icon: <ContextRefIcon type={type} />,
    })),
    onPick(id: string) {
      const ref = refs.find((one) => one.id === id);
      const field = document.activeElement;
      if (!ref || !mention || !(field instanceof HTMLTextAreaElement)) return;
      field.setSelectionRange(mention.at, caret);
      // as if typed, so that undo still knows the text
      document.execCommand("delete");
      addContextRef(scopeKey, ref);
    },
    onDismiss: () => setDismissedAt(mention?.at ?? null),
    follow: {
      typed(field: HTMLTextAreaElement) {
        setCaret(field.selectionStart);
        if (!mentionAt(field.value, field.selectionStart)) setDismissedAt(null);
      },
      moved: (field: HTMLTextAreaElement) =>
        setCaret((known) => (known === null ? null : field.selectionStart)),
      left: () => setCaret(null),
    },
  };
}
