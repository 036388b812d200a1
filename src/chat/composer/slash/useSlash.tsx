import { Blocks, FoldVertical } from "lucide-react";
import { type KeyboardEvent, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { slashSources, useSlashCommandStore } from "#src/chat/runtime/slashCommands.ts";
import { typedKey } from "#src/ui/ime.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { WritingPlace } from "../controls/turnModel.ts";
import { useWorkingAgentId } from "../experts/useWorkingAgentId.ts";
import { replaceWord, type TypedWord } from "../field/useTypedWord.ts";
import { listSlashOptions, tokensIn, tokenToRemove } from "./listSlashOptions.ts";

interface SlashPlace {
  sessionId: string | null;
  text: string;
  word: TypedWord;
}

const COMPACT = "/compact";

/** What a "/" that somebody types offers: commands, and what the agent was taught. */
export function useSlash({ sessionId, text, word: { command, caret } }: SlashPlace) {
  const { t } = useTranslation("chat");
  const known = useSlashCommandStore();
  const commands = useMemo(() => {
    const compact = {
      token: COMPACT,
      label: t("compact.label", "压缩上下文"),
      description: t("compact.description", "将当前会话历史压缩成摘要，可附加侧重说明"),
    };
    // a new task has nothing to condense
    return [...(sessionId ? [compact] : []), ...Object.values(known).flat()];
  }, [known, sessionId, t]);
  const spans = useMemo(() => tokensIn(text, commands), [text, commands]);
  const found = command ? listSlashOptions(commands, command.query) : [];
  // whoever has typed it whole wants to go on
  const isWhole = found.length > 0 && found[0]!.token === `/${command?.query}`;
  return {
    /** Of the commands in the text. */
    spans,
    entries: (isWhole ? [] : found).map(({ token, label, description, source }) => ({
      id: token,
      label: token,
      icon: token === COMPACT ? <FoldVertical size={16} /> : <Blocks size={16} />,
      aside: source,
      description: [label, description].filter(Boolean).join(" · "),
    })),
    onPick: (token: string) => command && replaceWord(command, caret, `${token} `),
    /** Nobody wants half a command. */
    readKey(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
      const key = typedKey(event);
      if (
        (key !== "Backspace" && key !== "Delete") ||
        event.shiftKey ||
        event.ctrlKey ||
        event.metaKey ||
        event.altKey
      )
        return false;
      const field = event.currentTarget;
      const span = tokenToRemove(spans, { start: field.selectionStart, end: field.selectionEnd }, key);
      if (!span) return false;
      event.preventDefault();
      field.setSelectionRange(span.start, span.end);
      document.execCommand("delete");
      return true;
    },
  };
}

/** While there is a command in the text: the rooms that know them. */
export function SlashSources(place: WritingPlace & { spaceId: string }) {
  const agentId = useWorkingAgentId(place);
  return (
    <LateParts>
      {slashSources().map(([id, Source]) => (
        <Source key={id} agentId={agentId} spaceId={place.spaceId} />
      ))}
    </LateParts>
  );
}
