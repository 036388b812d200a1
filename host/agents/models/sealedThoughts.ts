import type { MetadataExtractor } from "@ai-sdk/openai-compatible";

type Thought = Record<string, unknown>;

/**
 * OpenRouter wants back the thoughts that it gave with a call, as it gave them: without, Gemini refuses the next step.
 * They arrive in pieces, and go back whole.
 */
export const SEALED_THOUGHTS: MetadataExtractor = {
  extractMetadata: async () => undefined,
  createStreamExtractor() {
    const thoughts: Thought[] = [];
    return {
      processChunk(chunk) {
        const { choices } = chunk as { choices?: { delta?: { reasoning_details?: Thought[] } }[] };
        for (const piece of choices?.[0]?.delta?.reasoning_details ?? []) {
          const last = thoughts.at(-1);
          if (last && goesOn(last, piece)) extend(last, piece);
          else thoughts.push({ ...piece });
        }
      },
      buildMetadata: () =>
        thoughts.length > 0 ? { openaiCompatible: { reasoning_details: thoughts as never } } : undefined,
    };
  },
};

/** A sealed one always comes whole. */
const goesOn = (last: Thought, { type, index }: Thought) =>
  type !== "reasoning.encrypted" && type === last.type && index === last.index;

function extend(thought: Thought, piece: Thought) {
  for (const [name, value] of Object.entries(piece)) {
    if (value === null || value === undefined) continue;
    thought[name] = GROWING.has(name) ? `${thought[name] ?? ""}${String(value)}` : value;
  }
}

const GROWING = new Set(["text", "summary"]);
