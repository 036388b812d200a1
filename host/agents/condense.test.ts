import { afterEach, expect, it } from "vitest";
import { textOf } from "../../tests/models/scriptedServer.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";

let test: TestEngine;
afterEach(() => test.close());

it("a person has the conversation condensed; what they send meanwhile waits for it", async () => {
  const summary = Promise.withResolvers<void>();
  test = await startTestEngine(({ messages }) => {
    const asked = textOf(messages.at(-1)!.content);
    return asked.includes("Condense this conversation")
      ? [{ until: summary.promise }, { text: "They count." }]
      : [{ text: "Yes." }];
  });
  const page = test.openPage();
  const { sessionId, organizationId } = test;
  await page.ask.watchSession(sessionId);
  const compact = () => page.ask.compactSession({ sessionId, organizationId, focus: "numbers" });
  expect(await compact()).toMatchObject({ success: false, code: "NOTHING_TO_CONDENSE" });
  for (const number of [1, 2, 3, 4, 5, 6]) {
    await page.ask.startRun(test.request(`Number ${number}`));
    await page.ended(number);
  }

  const condensed = compact();
  await expect.poll(() => page.payloadsOf("compaction")).toMatchObject([{ phase: "start" }]);
  expect(await compact()).toMatchObject({ success: false, code: "STILL_RUNNING" });
  const sent = await page.ask.startRun(test.request("Number 7"));
  expect(sent).toMatchObject({ runDisposition: "queued", queuePosition: 1 });
  summary.resolve();
  expect(await condensed).toEqual({ success: true });
  await page.ended(7);

  const read = JSON.stringify(test.models.requests.at(-1)!.body.messages);
  expect(read).toMatch(/They count\.[^]*Number 7/);
  // word for word, and not as a message any more
  expect(read).not.toMatch(/<\/context>\\n\\nNumber 1/);
  expect(page.payloadsOf("compaction").at(-1)).toMatchObject({ message: { content: "They count." } });
  expect((await test.storedMessages()).map(({ content }) => content)).toContain("They count.");
});
