/*
 * Draws the line below an answer from all messages of its turn. MessageFooter reduces them to
 * figures (tokens, time taken, changed files), while the time, the actions and the interrupted
 * state come from the last message alone. TurnCost reads its switch and the prices from stores and
 * draws nothing without a cost. ReplyButton writes a quote into the composer's state and then
 * moves the focus there. What is hidden until the pointer comes relies on an ancestor that carries
 * the class group/turn, and what needs room relies on the container named footer.
 */
import { shorten } from "#protocol/shorten.ts";
import { Reply } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isBlock } from "#protocol/agent/messages.ts";
import { subagentOf } from "#protocol/agent/subagents.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer } from "#src/chat/runtime/composerState.ts";
import { textOfBlocks } from "#src/chat/runtime/messageBlocks.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { useBillingStore } from "#src/chat/runtime/useBillingStore.ts";
import { guestShareOf } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { formatTokens } from "#src/services/figures.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import { formatMoment, formatSmartTime } from "#src/ui/times.ts";
import { AnswerActions } from "../rewind/turnActions.tsx";
import { TurnFiles } from "../rewind/turnFiles.tsx";
import { QUOTE_LENGTH } from "../constants.ts";
import { buildErrorClassInfo } from "../runErrors.ts";
import { costOf, durationOf, filesOf, formatDuration, tokensOf } from "./turnFigures.ts";

/**
 * Blocks holds one list of entries per inner array, and they are joined in that order into one run
 * for copying and quoting. The two lists describe the same turn, so a caller must pass them
 * together.
 */
export interface MessageFooterProps {
  messages: readonly ChatMessage[];
  blocks: readonly (readonly ContentBlockEntry[])[];
  sessionId: string;
  tabScopeKey: string | null;
  isLast: boolean;
}

/** Below an answer: when it was and what it took; under the pointer, what one can do with it. */
export function MessageFooter({ messages, blocks, sessionId, tabScopeKey, isLast }: MessageFooterProps) {
  const { t, i18n } = useTranslation("chat");
  // The list must hold at least one message: the assertion hides an undefined from the compiler,
  // and the reads of last below would throw on an empty turn.
  const last = messages.at(-1)!;
  const entries = blocks.flat();
  const text = textOfBlocks(entries.map(({ block }) => block));
  // The written count is the one that shows and decides whether the figure appears at all; the
  // read count is found only in its tooltip.
  const tokens = tokensOf(messages);
  // In milliseconds, and drawn from 1,000 on: a turn of 999 ms shows no time taken.
  const duration = durationOf(messages, blocks);
  // after an interruption the agent may have gone on, at its person's word
  const isCut = isInterrupted(last);
  const files = filesOf(messages);
  // An incomplete summary counts as a change even when its number is 0, since the count can't then
  // be relied on. With changed at 0 and is_incomplete false, nothing is shown for files.
  const changed = files && (files.changed > 0 || files.is_incomplete) ? files : undefined;
  // An earlier turn with changed files keeps its figures in sight, while its buttons still wait
  // for the pointer, because those depend on isLast alone.
  const isQuiet = !isLast && !changed;
  const error = buildErrorClassInfo(last.error_info_json);
  // Keeps the reason from being told twice: a cut-off text block names it in its own view, and for
  // the last turn a known error is left out here. An older turn with an error and no such text
  // gets the error's title in this line.
  const isToldAbove = entries.some(saysSoItself) || (isLast && error !== null);
  return (
    <div
      className={cx(
        "@container/footer flex h-6 items-center gap-3 text-xs text-faint tabular-nums",
        // empty until the pointer comes, it is the room between two turns
        isQuiet && !isCut && "-mb-3",
      )}
    >
      {isCut && !isToldAbove && <span>{error ? t(error.titleKey) : t("message.interrupted", "已中断")}</span>}
      <div className={cx("flex min-w-0 items-center gap-3 whitespace-nowrap", isQuiet && SHOWN_ON_HOVER)}>
        <time dateTime={last.created_at} title={formatMoment(last.created_at, i18n.language)}>
          {formatSmartTime(last.created_at, i18n.language)}
        </time>
        {changed && (
          <TurnFiles sessionId={sessionId} messageId={last.id} summary={changed} tabScopeKey={tabScopeKey} />
        )}
        {tokens.written > 0 && (
          <span
            className={ROOMY}
            title={t("turnFooter.tokens", "读取 {{read}}，写出 {{written}}", {
              read: formatTokens(tokens.read),
              written: formatTokens(tokens.written),
            })}
          >
            {t("blockTimeline.thinking.tokenCount", "{{display}} tokens", {
              display: formatTokens(tokens.written),
            })}
          </span>
        )}
        <TurnCost messages={messages} />
        {duration >= 1_000 && (
          <span className={ROOMY} title={t("roundTiming.tooltipDone", "本轮耗时")}>
            {formatDuration(duration, i18n.language)}
          </span>
        )}
      </div>
      <div className={cx("ml-auto flex shrink-0 items-center", !isLast && SHOWN_ON_HOVER)}>
        {/* a subagent's messages go back with the conversation that it works for */}
        {!subagentOf(sessionId) && (
          <AnswerActions sessionId={sessionId} message={last} blocks={entries} isLast={isLast} />
        )}
        {text && (
          <>
            {!subagentOf(sessionId) && <ReplyButton sessionId={sessionId} messageId={last.id} text={text} />}
            <CopyButton text={text} isMarkdown />
          </>
        )}
      </div>
    </div>
  );
}

/**
 * A component of its own, so the billing and model stores are read here and a change in them need
 * not redraw the whole footer.
 */
function TurnCost({ messages }: { messages: readonly ChatMessage[] }) {
  const { t, i18n } = useTranslation("chat");
  const isShown = useBillingStore((state) => state.showPerMessageCost);
  const models = useModelStore((state) => state.availableModels);
  // A model that is no longer in the list yields undefined as its price, and costOf has to cope
  // with that. With the switch off, the cost is set to 0 without a look at the messages, which
  // leads to the same empty result as a turn that cost nothing.
  const cost = isShown ? costOf(messages, (id) => models.find((model) => model.id === id)?.price) : 0;
  if (cost === 0) return null;
  // Two significant digits, not two decimals: 0.01234 becomes 0.012, so small costs don't vanish
  // into 0, and 123.4 becomes 120.
  const credits = cost.toLocaleString(i18n.language, { maximumSignificantDigits: 2 });
  return <span className={ROOMY}>{t("turnFooter.cost", "{{credits}} credits", { credits })}</span>;
}

/** Classes of what shows only where the line has room beside what one can do. */
const ROOMY = "hidden @2xl/footer:inline";

/** A text that was cut off ends with why. */
const saysSoItself = ({ block, partial }: ContentBlockEntry) =>
  partial && isBlock(block, "text") && block.text.trim() !== "";

/**
 * One of three signs is enough: the stop reason, the aborted flag, which must be exactly true, or
 * an error class that isn't empty. A message without error info can thus still count as
 * interrupted through its stop reason.
 */
const isInterrupted = ({ error_info_json: error, stop_reason }: ChatMessage) =>
  stop_reason === "aborted" || error?.aborted === true || Boolean(error?.error_class);

/** Shows something under the pointer, also for the keyboard, and always where nothing hovers. */
export const SHOWN_ON_HOVER =
  "opacity-0 transition-opacity duration-(--motion-fast) group-hover/turn:opacity-100 focus-within:opacity-100 [@media(hover:none)]:opacity-100";

/**
 * Also used by the report row, so it takes plain values instead of a message, and checks by itself
 * whether the session is reached as a guest.
 */
export function ReplyButton({
  sessionId,
  messageId,
  text,
}: {
  sessionId: string;
  messageId: string;
  text: string;
}) {
  const { t } = useTranslation("chat");
  // who writes in a colleague's task writes words alone
  if (guestShareOf(sessionId)) return null;
  const quote = () => {
    // Cuts twice. The first cut bounds the work on a long answer and leaves room for marks that
    // plainWords takes out; the second brings the result to its length. Were QUOTE_LENGTH 100, the
    // first 400 characters would be read and shortened to 100.
    const preview = shorten(plainWords(text.slice(0, QUOTE_LENGTH * 4)), QUOTE_LENGTH);
    // The quote is stored under the key of the conversation's scope, whereas the focus call below
    // takes the bare session id.
    changeComposer(conversationScopeKey(sessionId), { replyTo: { messageId, preview } });
    chatActions().focusComposer(sessionId);
  };
  return (
    <IconButton size="small" label={t("messageActions.reply", "引用回复")} onClick={quote}>
      <Reply size={14} />
    </IconButton>
  );
}
