/*
 * Runs one command twice under an approval for the whole conversation and compares the scopes that
 * each question offered.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { actionsOf, decideAll, startTestTools, type TestTools } from "../tools/testing.ts";

let test: TestTools;
beforeEach(async () => void (test = await startTestTools({ hasBox: async () => false })));
afterEach(() => test.close());

it("a word for the conversation holds for a command, and not for the file that it deletes for good", async () => {
  test.write(".gitignore", "*.log");
  test.state.answer = decideAll("approve", { scope: "thread" });
  for (const _time of [1, 2]) {
    // The command removes this file, so each round writes it again before the call.
    test.write("b.log", "kept nowhere");
    await test.call("run_terminal_command", { command: "eval : ; rm b.log" });
  }
  const offered = test.state.asked.flatMap(actionsOf).map(({ allowed_scopes }) => allowed_scopes);
  // The lists stand in the order of asking, and the thread is on offer only in the first.
  expect(offered).toEqual([["once", "thread"], ["once"]]);
});
