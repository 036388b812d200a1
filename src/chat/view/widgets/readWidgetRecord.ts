import { WIDGET_FORMATS, type WidgetFormat } from "#protocol/agent/widgets.ts";
import { text } from "#src/bridge/values.ts";
import type { ToolCall } from "#src/chat/runtime/toolCards.tsx";

export interface Widget {
  /** The widget's id: that of its call. */
  id: string;
  title: string | undefined;
  format: WidgetFormat;
  /** The widget's code as far as it has come. */
  code: string;
  /** What the agent says to whoever waits. */
  loadingMessage: string | undefined;
  isWritten: boolean;
  /** Whether nobody writes on at the widget. */
  isStopped: boolean;
}

export function readWidgetRecord({ id, input, phase }: Pick<ToolCall, "id" | "input" | "phase">): Widget {
  return {
    id,
    title: text(input["title"]),
    format: WIDGET_FORMATS.find((format) => format === input["format"]) ?? "svg",
    code: text(input["code"]) ?? "",
    loadingMessage: text(input["loading_message"]),
    isWritten: phase !== "calling" && phase !== "dropped",
    isStopped: phase === "dropped",
  };
}

/** A page takes presses, and so does a drawing that asks something at one, or leads somewhere. All else is a picture. */
export const isInteractive = ({ format, code }: Pick<Widget, "format" | "code">): boolean =>
  format === "html" || (format === "svg" && (ASKS.test(code) || LINK.test(code)));

const ASKS = /\bon\w+\s*=\s*["'][^"']*\bsendPrompt\s*\(/;
const LINK = /<a\s[^>]*\bhref\s*=\s*["']https?:/i;
