import { Blocks, FoldVertical } from "lucide-react";
import { type KeyboardEvent, useEffect, useEffectEvent, useMemo, useRef } from "react";
import { useTranslation } from "react-i18next";
import { slashSources, useSlashCommandStore } from "#src/chat/runtime/slashCommands.ts";
import { typedKey } from "#src/ui/ime.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { WritingPlace } from "../controls/turnModel.ts";
import { useWorkingAgentId } from "../experts/useWorkingAgentId.ts";
import { replaceWord, type TypedWord } from "../field/useTypedWord.ts";
import { listSlashOptions, type Span, tokensIn, tokenToRemove, type Typed } from "./listSlashOptions.ts";

interface SlashPlace {
  sessionId: string | null;
  text: string;
  word: TypedWord;
  onSend: () => void;
}

const COMPACT = "/compact";

/** What a "/" that somebody types offers: commands, and what the agent was taught. */
export function useSlash({ sessionId, text, word: { command, caret }, onSend }: SlashPlace) {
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

  /** What was chosen by Enter before anybody knew which commands there are. */
  const chosen = useRef<Typed>(null);
  const isComplete = slashSources().every(([id]) => id in known);
  const complete = useEffectEvent(() => {
    const typed = chosen.current;
    chosen.current = null;
    if (!typed || !text.startsWith(`/${typed.query} `, typed.at)) return;
    const end = typed.at + typed.query.length + 1;
    const [best] = listSlashOptions(commands, typed.query);
    if (best) replaceBefore({ start: typed.at, end }, best.token);
    else if (text.length === end + 1) onSend();
  });
  useEffect(() => {
    if (isComplete) complete();
  }, [isComplete]);

  return {
    /** Where the commands stand in the text. */
    spans,
    entries: (isWhole ? [] : found).map(({ token, label, description, source }) => ({
      id: token,
      label: token,
      icon: token === COMPACT ? <FoldVertical size={16} /> : <Blocks size={16} />,
      aside: source,
      description: [label, description].filter(Boolean).join(" · "),
    })),
    onPick: (token: string) => command && replaceWord(command, caret, `${token} `),
    /** Reads a key for the list of commands, as nobody wants half a command. */
    readKey(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
      const key = typedKey(event);
      if (key === "Enter" && !event.shiftKey && !isComplete && command?.query && found.length === 0) {
        event.preventDefault();
        chosen.current = command;
        document.execCommand("insertText", false, " ");
        return true;
      }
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

/** Puts a command in place of what was typed; the person writes on behind it. */
function replaceBefore({ start, end }: Span, token: string): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement)) return;
  const behind = field.value.length - field.selectionEnd;
  field.setSelectionRange(start, end);
  document.execCommand("insertText", false, token);
  const caret = field.value.length - behind;
  field.setSelectionRange(caret, caret);
}

/** Keeps the lists of commands up to date while there is one in the text. */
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
