import { expect, it } from "vitest";
import { finish } from "./result.ts";

it("of an answer that is too long the model reads the beginning and the end, in whole letters", () => {
  const call = { id: "c", name: "run_terminal_command", input: {} };
  const data = { stdout: `first ${"文".repeat(10_000)}`, exit_code: 3 };
  const { block } = finish(call, { success: true, data }, 1_000);
  expect(block.model_text).toMatch(/^first 文+\n\[… .* …\]\n文+\nExit code 3$/);
  expect(Buffer.byteLength(block.model_text!)).toBeLessThan(1_100);
  // people see all of it
  expect(block.content).toContain(data.stdout);
});
