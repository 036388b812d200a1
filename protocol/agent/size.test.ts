/*
 * Checks the token estimates with figures that can be worked out by hand.
 */
import { expect, it } from "vitest";
import type { StoredMessage } from "./messages.ts";
import { estimateImageTokensByArea, estimateImageTokensTiled, estimateContextTokens } from "./size.ts";

it("counts pictures as the services publish it", () => {
  const large = { width: 4_096, height: 2_048 };
  // Tiled: 4,096 × 2,048 shrinks to 1,536 × 768, which is 3 × 2 squares, so 85 + 6 × 170. By area:
  // 1,517 × 758 / 750, rounded up.
  expect([estimateImageTokensTiled(large), estimateImageTokensByArea(large)]).toEqual([1_105, 1_534]);
  expect(estimateImageTokensTiled({ ...large, detail: "low" })).toBe(85);
  expect([estimateImageTokensTiled({}), estimateImageTokensByArea({})]).toEqual([765, 1_600]);
});

it("knows how full the model's view is, also right after a condensation", () => {
  const message = (more: Partial<StoredMessage>): StoredMessage => ({
    id: "m",
    role: "user",
    created_at: "2026-01-01T00:00:00Z",
    ...more,
  });
  const answer = message({ role: "assistant", usage_json: { input_tokens: 900, output_tokens: 100 } });
  const summary = message({
    message_kind: "compaction_summary",
    metadata: { stats: { tokens_after: 200 } },
  });
  // 330 bytes at 3.3 a token are 100 tokens.
  const said = message({ content: "x".repeat(330) });
  expect(estimateContextTokens([said])).toBe(0);
  // 900 read + 100 written + 100 for what follows; the first message is already within the 900.
  expect(estimateContextTokens([said, answer, said])).toBe(1_100);
  // The summary is newer than the answer, so its 200 replace the 1,000.
  expect(estimateContextTokens([answer, summary, said])).toBe(300);
});
