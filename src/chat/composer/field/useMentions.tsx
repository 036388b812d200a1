import { ContextRefIcon } from "../../view/contextRefIcon.tsx";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { useMentionable } from "../references/useMentionable.ts";
import { replaceWord, type TypedWord } from "./useTypedWord.ts";

interface MentionPlace {
  scopeKey: string;
  spaceId: string;
  word: TypedWord;
}

/** What an "@" that somebody types offers: one of the things that stand open beside the conversation. */
export function useMentions({ scopeKey, spaceId, word: { mention, caret } }: MentionPlace) {
  const refs = useMentionable(scopeKey, spaceId);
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
      if (!ref || !mention) return;
      replaceWord(mention, caret, "");
      addContextRef(scopeKey, ref);
    },
  };
}
