/*
 * Cuts runs short in three ways, by a restart in place of a crash, by a logout and by deleting the
 * conversation, then checks what windows, storage and disk still show. The model server follows a
 * script in which "hang" leaves an answer open, so the cut falls at a known point. The shared
 * `test` engine has to be started before a test ends, because `afterEach` closes it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { CHAT } from "#protocol/api/chat.ts";
import { noTools } from "../../tests/models/noTools.ts";
import type { Script } from "../../tests/models/scriptedServer.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";

let test: TestEngine;
afterEach(() => test.close());

async function open(script?: Script) {
  test = await startTestEngine(script);
  return test.openConversation();
}

describe("after a crash", () => {
  it("keeps the text of the answer, and holds waiting messages until somebody sends them", async () => {
    const before = await open([[{ text: "Half an" }, "hang"], [{ text: "Later" }]]);
    await before.ask.startRun(test.request("First"));
    const replyTo = { messageId: "m", preview: "Shall I?" };
    const waiting = await before.ask.startRun(test.request("Second", { replyTo }));
    await expect.poll(() => before.text()).toBe("Half an");
    // The window already has the text. The restart follows 1.2 seconds later, and what is stored
    // after it must hold that same text.
    await new Promise((resolve) => setTimeout(resolve, 1_200));
    test.restart();

    const page = test.openPage();
    const { sessionId } = test;
    await page.ask.watchSession(sessionId);
    await expect
      .poll(() => page.payloadsOf("message_queued"))
      .toMatchObject([{ message: { content: "Second", reply_to_preview: "Shall I?" } }]);
    expect(await page.ask.getState({ sessionId })).toMatchObject({
      busy: false,
      queuedRunIds: [expect.any(String)],
    });
    await expect
      .poll(test.storedMessages)
      .toMatchObject([
        { content: "First" },
        { content: "Half an", error_info_json: { partial_reason: "stream_interrupted" } },
      ]);
    expect(await test.storedSession()).toMatchObject({ run_state: { status: "interrupted" } });

    // Checking `success` also narrows the answer's type, without which `runId` can't be read.
    // Until this call the second message has to stay queued, so its answer "Later" comes from
    // sending it here.
    if (waiting.success) await page.ask.promoteRun({ sessionId, runId: waiting.runId });
    await page.ended();
    expect(page.text()).toBe("Later");
  });
});

it("a crash before the first word leaves a message with an explanation", async () => {
  const page = await open([["hang"]]);
  await page.ask.startRun(test.request("First"));
  // Waits until the model has been asked, so that the restart falls between the request and the
  // first word.
  await expect.poll(() => test.models.requests.length).toBe(1);
  test.restart();
  await expect
    .poll(test.storedMessages)
    .toMatchObject([{ content: "First" }, { error_info_json: { partial_reason: "stream_interrupted" } }]);
});

describe("when the account ends", () => {
  it("runs end, what waits stays where it is, and nothing is left once its folder is removed", async () => {
    const page = await open([["hang"]]);
    await page.ask.startRun(test.request("First"));
    await page.ask.startRun(test.request("Second"));
    await page.ask.initCapabilityIdentity({ reason: "logout" });
    // One end is told, not two: the run at work is aborted, while the second message never began
    // and still counts as queued.
    expect(page.terminals()).toEqual(["aborted"]);
    expect(await page.ask.getState({ sessionId: test.sessionId })).toMatchObject({
      busy: false,
      queuedRunIds: [expect.any(String)],
    });

    const { person, organizationId, dataDir } = test;
    const answer = await page.ask.resetAccountSync({ userId: person.id, organizationId });
    expect(answer).toMatchObject({ success: true, clearedFiles: expect.any(Number) });
    // A write that comes late would create the folder again, so the check looks a moment after the
    // reset has answered.
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(existsSync(join(dataDir, "accounts", person.id, organizationId))).toBe(false);
  });
});

it("an agent stops in a conversation that its person has deleted elsewhere, also without a window", async () => {
  const written = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const tidied = vi.fn(async () => {
    // the changed files are read for a while
    await new Promise((resolve) => setTimeout(resolve, 100));
    return { summary: { changed: 0, insertions: 0, deletions: 0, files: [] } };
  });
  // Each request is answered with another tool call, so the agent would not finish by itself and
  // only the deletion can end it.
  test = await startTestEngine(
    (_request, number) => [{ call: "look", input: { number } }],
    () => ({ ...noTools, endRun: tidied }),
  );
  const page = await test.openConversation();
  await page.ask.startRun(test.request("Look around"));
  await expect.poll(() => test.models.requests.length).toBeGreaterThan(1);
  await test.backend.request("DELETE", CHAT.DELETE(test.sessionId), { token: test.person.token });
  await page.ended();
  expect(page.terminals()).toEqual(["aborted"]);
  // `endRun` takes 100 ms, so its count is checked through `atRest`.
  await test.engine.find(test.sessionId)!.atRest(async () => expect(tidied).toHaveBeenCalledOnce());
  expect(written.mock.calls).toEqual([]);
  written.mockRestore();
});
