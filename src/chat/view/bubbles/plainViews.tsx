/*
 * Registers on import how text and thinking blocks are drawn, so the module has to be loaded
 * before such entries can find their view. TextView passes the text through a gradual reveal and
 * hands markdown the part that is due. ThinkingView shows one line for the state of the thinking
 * and unfolds the thoughts below it.
 */
import { Lightbulb } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isBlock, type PartialReason } from "#protocol/agent/messages.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { MarkdownRenderer } from "../markdownRenderer.tsx";
import { type EntryViewProps, registerEntryView } from "#src/chat/runtime/entryViews.ts";
import { useKeptOpen } from "../kept.ts";
import { useIsSelecting } from "./selectionHold.ts";
import { StepLine } from "./stepLine.tsx";
import { useStreamingTextReveal } from "./textReveal.ts";

// Both views are function declarations and therefore hoisted, which lets them be registered above
// their definitions; as const arrows they would throw here.
registerEntryView("text", TextView);
registerEntryView("thinking", ThinkingView);
registerEntryView("redacted_thinking", ThinkingView);

/**
 * The record type asks for a text for each reason, so a new PartialReason fails to compile until
 * it has one.
 */
const CUT_OFF: Record<PartialReason, TextKey> = {
  stream_interrupted: "chat:blockTimeline.partial.aborted",
  aborted: "chat:blockTimeline.partial.aborted",
  message_stop_fallback: "chat:blockTimeline.text.truncated",
};

function TextView({ entry, tabScopeKey, isFollowed = false }: EntryViewProps) {
  const { block, finalized, partial, partialReason } = entry;
  const { t } = useTranslation("chat");
  const whole = isBlock(block, "text") ? block.text : "";
  const isSelecting = useIsSelecting();
  const revealed = useStreamingTextReveal(whole, !finalized, isSelecting);
  // what comes next has its place below the whole text
  const text = isFollowed && !isSelecting ? whole : revealed;
  // Stands after the hooks, whose order must not change between renders. Blank text draws nothing,
  // not even the note on a cut-off.
  if (!whole.trim()) return null;
  return (
    <>
      <MarkdownRenderer
        text={text}
        tabScopeKey={tabScopeKey}
        // nobody closes the marks of what was cut off
        isStreaming={!finalized || partial || text.length < whole.length}
      />
      {partial && partialReason && <p className="mt-1 text-sm text-muted">{t(CUT_OFF[partialReason])}</p>}
    </>
  );
}

function ThinkingView({ entry }: EntryViewProps) {
  const { t } = useTranslation("chat");
  const { block, block_id, finalized, startedAt, stoppedAt } = entry;
  // Keyed by the block's id, so each thinking block has its own open state.
  const [isOpen, setOpen] = useKeptOpen(`thinking:${block_id}`);
  // Empty for a redacted block, which therefore gets no toggle.
  const thoughts = isBlock(block, "thinking") ? block.thinking.trim() : "";
  // From 1,000 to 3,600 ms gives 2.6, shown as 3 seconds. Below half a second it rounds to 0, as
  // with a missing time, and the wording without a number is used.
  const seconds = startedAt && stoppedAt ? Math.round((stoppedAt - startedAt) / 1000) : 0;
  return (
    <>
      <StepLine
        icon={<Lightbulb size={16} aria-hidden />}
        isOpen={isOpen}
        onToggle={thoughts ? () => setOpen(!isOpen) : undefined}
      >
        {!finalized ? (
          <span className="text-running">{t("blockTimeline.thinking.streaming", "思考中…")}</span>
        ) : block.type === "redacted_thinking" ? (
          t("blockTimeline.thinking.redacted", "推理已加密")
        ) : seconds > 0 ? (
          t("blockTimeline.thinking.thoughtForSeconds", "已思考 {{seconds}} 秒", { seconds })
        ) : (
          t("blockTimeline.thinking.thought", "已思考")
        )}
      </StepLine>
      {isOpen && thoughts && (
        <p className="mt-1 mb-2 ml-6 max-h-80 overflow-y-auto [overflow-wrap:anywhere] whitespace-pre-wrap text-muted">
          {thoughts}
        </p>
      )}
    </>
  );
}
