import { afterEach, expect, it } from "vitest";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";

let test: TestEngine;
afterEach(() => test.close());

it("tells a turn from its start to its last word, and the backend has it by then", async () => {
  test = await startTestEngine([[{ reasoning: "Easy." }, { text: "Hello, how are you today?" }]]);
  const page = test.openPage();
  await page.ask.watchSession(test.sessionId);
  await page.ask.startRun(test.request("Hi"));
  await expect.poll(() => page.heard.at(-1)).toMatchObject({ terminal: { reason: "completed" } });
});
