import type { BlockEvent } from "../contracts.ts";

const END = "</think>";

/**
 * Servers that don't know a thinking model's form leave its thoughts in the text, and mark only their end, as the
 * beginning stood in the question. What was told as text until then is told anew as a thought.
 */
export async function* readLoneThoughts(events: AsyncIterable<BlockEvent>): AsyncGenerator<BlockEvent> {
  /** The first text, while it may turn out to be one. */
  let text: { index: number; words: string } | undefined;
  let isDecided = false;
  let moved = 0;
  for await (const event of events) {
    if (event.kind === "end") {
      yield event;
      continue;
    }
    const index = event.index + moved;
    if (event.kind === "start" && !isDecided) {
      text = event.block.type === "text" && !text ? { index, words: "" } : undefined;
      isDecided = !text;
    }
    if (isDecided || !text || event.kind !== "delta" || event.delta.type !== "text_delta") {
      yield { ...event, index };
      continue;
    }
    const from = Math.max(0, text.words.length - END.length);
    text.words += event.delta.text;
    const end = text.words.indexOf(END, from);
    // who speaks of the mark puts it in quotes
    if (end < 0 || /[`'"]/.test(text.words[end - 1] ?? "")) {
      yield { ...event, index };
      continue;
    }
    isDecided = true;
    moved = 1;
    const answer = text.words.slice(end + END.length).trimStart();
    yield { kind: "start", index, block: { type: "thinking", thinking: text.words.slice(0, end).trim() } };
    yield { kind: "stop", index };
    yield { kind: "start", index: index + 1, block: { type: "text", text: "" } };
    if (answer) yield { kind: "delta", index: index + 1, delta: { type: "text_delta", text: answer } };
  }
}
