import { expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { heldWindow } from "./heldWindow.ts";

/** About 1,000 tokens each, and between them what the service counted for the answers. */
function conversation(counts: number[], model_id = "m") {
  const messages = counts.flatMap((input_tokens, place): StoredMessage[] => {
    const common = { created_at: "", content: "word ".repeat(330) };
    return [
      { ...common, id: `q${place}`, role: "user" },
      { ...common, id: `a${place}`, role: "assistant", model_id, usage_json: { input_tokens } },
    ];
  });
  return { system: "", tools: [], messages };
}

it.each<[what: string, counts: number[], now: number, held: number | null]>([
  ["a server that reads everything", [400, 1_300, 2_200, 3_100], 4_000, null],
  ["one that cuts", [400, 1_300, 2_100, 2_100, 2_100, 2_100], 2_100, 2_100],
  ["one that drops whole messages", [2_200, 2_400, 2_150, 2_300], 2_200, 2_400],
  ["one that has just been filled", [400, 1_300, 2_050], 2_500, null],
  ["one that tells the same number for everything", [10, 10, 10, 10], 10, null],
  ["one that counts nothing", [0, 0, 0, 0], 0, null],
  ["one that counts only what is new", [9_000, 2_100, 2_100, 2_100], 2_100, null],
])("judges %s", (_what, counts, now, held) => {
  expect(heldWindow(conversation(counts), now, "m")).toBe(held);
  expect(heldWindow(conversation(counts, "another"), now, "m")).toBeNull();
});
