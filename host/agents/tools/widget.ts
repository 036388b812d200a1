import { z } from "zod";
import { WIDGET_FORMATS } from "#protocol/agent/widgets.ts";
import type { Tool } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";

// in this order: what the person reads while the rest is still being written comes first
const input = z.object({
  title: z.string().min(1).describe("A few words"),
  loading_message: z.string().optional().describe("What you are drawing, for the person who waits"),
  format: z.enum(WIDGET_FORMATS),
  code: z
    .string()
    .min(1)
    .describe(
      "One <svg> with a viewBox, the inside of an HTML page, or a Mermaid diagram. It reaches no network. Colours for light and dark: " +
        "var(--text), --muted, --line, --surface, --accent, --chart-1 to --chart-5. onclick=\"sendPrompt('…')\" sends a message when the person presses there.",
    ),
});

/** Stands whole in the conversation: the windows draw it from the call itself, while it comes in. */
export const showWidgetTool: Tool<z.infer<typeof input>> = {
  name: "show_widget",
  description:
    "Draws a chart, a diagram or a small interactive page into the conversation, where it says more than words.",
  input,
  access: () => [{ kind: "object", name: "widget", writes: false }],

  async run({ title, format, code }) {
    if (format === "svg" && !/<svg[\s>]/i.test(code))
      throw new ToolFailure("invalid_param_format", "There is no <svg> in the code.");
    return { success: true, data: { title } };
  },
};
