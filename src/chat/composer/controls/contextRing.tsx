/*
 * Draws a small ring and a percentage for the share of the model's context that the conversation's
 * messages and the unsent text fill together.
 */
import { useTranslation } from "react-i18next";
import { tokensIn, estimateContextTokens } from "#protocol/agent/size.ts";
import { useComposerContent } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { inPercent } from "#src/services/figures.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { contextSize } from "./models.ts";
import { useTurnModel, type WritingPlace } from "./turnModel.ts";

/** How much of what the model can keep in view the conversation takes up, with what is being written. */
export function ContextRing(place: WritingPlace) {
  const { t } = useTranslation("chat");
  const { model } = useTurnModel(place);
  const counted = useChatStore((state) =>
    estimateContextTokens(state.messagesBySessionId[place.sessionId ?? ""]),
  );
  const written = useComposerContent(place.scopeKey, ({ text }) => tokensIn(text));
  const size = model?.context_window_tokens ?? 0;
  // Nothing shows before the conversation has counted tokens. An unknown size became 0 above and
  // stops here, before the division.
  if (!counted || !size) return null;
  // With 120,000 counted, 8,000 written and a size of 200,000 this is 0.64, and the gradient fills
  // 64%. An estimate above the size is held at 1.
  const share = Math.min((counted + written) / size, 1);
  const percent = inPercent(share);
  const explanation = t("input.contextUse", "这段对话占用了模型上下文的 {{percent}}（共 {{size}}）", {
    percent,
    size: contextSize(size),
  });
  // The mask cuts the middle out of a 14px disc, which leaves the ring.
  return (
    <Tooltip content={explanation}>
      <span className="flex items-center gap-1.5 px-1 text-sm text-muted tabular-nums">
        <span
          aria-hidden
          className="size-3.5 rounded-full"
          style={{
            background: `conic-gradient(hsl(var(--muted-foreground)) ${share * 100}%, hsl(var(--border-strong) / 0.6) 0)`,
            mask: "radial-gradient(circle, transparent 4.5px, #000 5px)",
          }}
        />
        <span aria-label={explanation} className="@max-[440px]/composer:sr-only">
          {percent}
        </span>
      </span>
    </Tooltip>
  );
}
