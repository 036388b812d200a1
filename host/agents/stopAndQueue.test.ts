/*
 * Checks what becomes of messages when runs are stopped, queued, moved forward, cancelled or sent
 * again after a restart. Each test starts an engine with a scripted model through `open` and acts
 * on it through one page or two. A script entry of "hang" keeps a run going for as long as the
 * test needs a busy conversation. Before they stop such a run, tests wait until its text or its
 * request has arrived, so that the stop meets work in progress. The page's events show what people
 * see, the stored messages what stays.
 */
import { afterEach, describe, expect, it } from "vitest";
import type { Script } from "../../tests/models/scriptedServer.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";

let test: TestEngine;
afterEach(() => test.close());

async function open(script?: Script) {
  test = await startTestEngine(script);
  return test.openConversation();
}

describe("stopping", () => {
  it("keeps the text so far, and closes the connection to the model", async () => {
    // The text arrives but the answer never ends, so only the stop can finish this run.
    const page = await open([[{ text: "Once upon a time" }, "hang"]]);
    await page.ask.startRun(test.request("Tell me a story"));
    await expect.poll(() => page.text()).toBe("Once upon a time");
    expect(await page.ask.abortRun(test.sessionId)).toMatchObject({ localHit: true });

    // Already there when `abortRun` has answered. The store and the connection are polled, since
    // they may follow later.
    expect(page.terminals()).toEqual(["aborted"]);
    expect(page.payloadsOf("message_stop")).toMatchObject([{ error_info: { partial_reason: "aborted" } }]);
    await expect
      .poll(test.storedMessages)
      .toMatchObject([{ role: "user" }, { content: "Once upon a time", error_info_json: { aborted: true } }]);
    await expect.poll(() => test.models.requests[0]?.closedEarly).toBe(true);
    // With no run left to stop, the same call reports no hit.
    expect(await page.ask.abortRun(test.sessionId)).toMatchObject({ localHit: false });
  });

  it("takes the message back when the person wants it so", async () => {
    const page = await open([["hang"]]);
    const request = test.request("Oops");
    await page.ask.startRun(request);
    await expect.poll(() => test.models.requests).toHaveLength(1);
    await page.ask.abortRun(test.sessionId, { withdraw: true });
    // The agent's message has an id from its start, though it has no text yet. The rollback must
    // name it beside the person's, or an empty answer would stay on the page.
    const { message_id } = page.payloadsOf("message_start")[0]!;
    const message_ids = [request.options.clientMessageId, message_id];
    expect(page.payloadsOf("rollback")).toEqual([{ message_ids }]);
    await expect.poll(test.storedMessages).toEqual([]);
  });

  it("takes back no message that the agent has acted on", async () => {
    const page = await open([[{ call: "look", input: {} }], ["hang"]]);
    await page.ask.startRun(test.request("Look around"));
    // The second request goes out only after the call to "look" was answered, so by now the agent
    // has acted and the withdrawal must not remove anything.
    await expect.poll(() => test.models.requests).toHaveLength(2);
    await page.ask.abortRun(test.sessionId, { withdraw: true });
    expect(page.payloadsOf("rollback")).toEqual([]);
    expect((await test.storedMessages())[0]).toMatchObject({ content: "Look around" });
  });
});

describe("the queue", () => {
  it("sends one message after the other, and never looks idle in between", async () => {
    // The pause of 50 keeps the first run busy while the second message is sent.
    const page = await open([[{ text: "One" }, { wait: 50 }], [{ text: "Two" }]]);
    await page.ask.startRun(test.request("First"));
    const second = await page.ask.startRun(test.request("Second"));
    expect(second).toMatchObject({ runDisposition: "queued", queuePosition: 1 });
    await page.ended(2);
    // "completed" comes once, at the very end. One between the two runs would make the
    // conversation look idle while a message still waits.
    expect(page.payloadsOf("run_sync").map(({ status }) => status)).toEqual([
      "running",
      "running",
      "queued",
      "running",
      "completed",
    ]);
    const stored = await test.storedMessages();
    expect(stored.map(({ content }) => content)).toEqual(["First", "One", "Second", "Two"]);
  });

  it("takes two messages that come at once from two windows", async () => {
    const page = await open([[{ text: "One" }, { wait: 50 }], [{ text: "Two" }]]);
    const other = test.openPage();
    // Both are sent before either is answered. Just one may start; if both did, two runs would
    // write to the same conversation.
    const answers = await Promise.all([
      page.ask.startRun(test.request("First")),
      other.ask.startRun(test.request("Second")),
    ]);
    expect(answers).toMatchObject([{ runDisposition: "started" }, { runDisposition: "queued" }]);
    await page.ended(2);
    expect(page.text()).toBe("OneTwo");
  });

  it("waits until somebody sends it when nothing is to go on in the conversation", async () => {
    const page = await open([["hang"], [{ text: "Later" }]]);
    const { sessionId } = test;
    await page.ask.startRun(test.request("First"));
    const second = await page.ask.startRun(test.request("Second"));
    await expect.poll(() => test.models.requests).toHaveLength(1);
    // `entirely` stops the run and holds the queue too, where a plain stop would let the next
    // message start.
    expect(await page.ask.abortRun(sessionId, { entirely: true })).toMatchObject({ localHit: true });
    expect(await page.ask.getState({ sessionId })).toMatchObject({
      busy: false,
      queuedRunIds: [expect.any(String)],
    });
    // The run id exists only on a successful answer. Had the message been refused, nothing would
    // be promoted and the wait for two ends would fail.
    if (second.success) await page.ask.promoteRun({ sessionId, runId: second.runId });
    await page.ended(2);
    expect(page.text()).toBe("Later");
  });

  it("sends a message now that waited behind another", async () => {
    const page = await open([["hang"], [{ text: "Now" }], [{ text: "Then" }]]);
    await page.ask.startRun(test.request("First"));
    await expect.poll(() => test.models.requests).toHaveLength(1);
    await page.ask.startRun(test.request("Second"));
    const third = await page.ask.startRun(test.request("Third"));
    // Promoting stops the hanging run and puts the third message before the second, so three runs
    // end, in the order First, Third, Second.
    if (third.success) await page.ask.promoteRun({ sessionId: test.sessionId, runId: third.runId });
    await page.ended(3);
    const asked = (await test.storedMessages()).filter(({ role }) => role === "user");
    expect(asked.map(({ content }) => content)).toEqual(["First", "Third", "Second"]);
  });

  it("runs no message twice that is sent again after a restart", async () => {
    const page = await open([[{ text: "One" }], ["hang"]]);
    // The same request objects are sent again later, with the client's message ids that they
    // already carry, and by these a repetition can be known.
    const [done, working, waiting] = ["First", "Second", "Third"].map((text) => test.request(text));
    const first = await page.ask.startRun(done!);
    await page.ended();
    await page.ask.startRun(working!);
    await page.ask.startRun(waiting!);
    // One request belongs to the finished message and one to the hanging one; the third message is
    // still in the queue.
    await expect.poll(() => test.models.requests).toHaveLength(2);
    test.restart();

    const later = test.openPage();
    await later.ask.watchSession(test.sessionId);
    // A finished message gets its first answer again, and no new run.
    expect(await later.ask.startRun(done!)).toEqual(first);
    expect(await later.ask.startRun(working!)).toMatchObject({ runDisposition: "started" });
    expect(await later.ask.startRun(waiting!)).toMatchObject({ queuePosition: 1 });
    // The interrupted message is reported as started, yet nothing is running, and only the third
    // one waits.
    expect(await later.ask.getState({ sessionId: test.sessionId })).toMatchObject({
      busy: false,
      queuedRunIds: [expect.any(String)],
    });
  });

  it("sends a waiting message now, and forgets another", async () => {
    const page = await open([["hang"], [{ text: "Now" }]]);
    await page.ask.startRun(test.request("First"));
    await expect.poll(() => test.models.requests).toHaveLength(1);
    const runIds = new Array<string>();
    for (const message of ["Second", "Third"]) {
      const answer = await page.ask.startRun(test.request(message));
      if (answer.success) runIds.push(answer.runId);
    }
    const { sessionId } = test;
    // The defaults satisfy the types. If a message had been refused, the empty id would make the
    // expectations below fail.
    const [second = "", third = ""] = runIds;
    expect(await page.ask.cancelQueuedRun({ sessionId, runId: second })).toEqual({
      cancelled: true,
      queuedRunIds: [third],
    });
    // The third message is alone in the queue by now, and promoting it stops the hanging run.
    expect(await page.ask.promoteRun({ sessionId, runId: third })).toMatchObject({
      promoted: true,
      abortedActive: true,
    });
    await page.ended(2);
    expect(page.terminals()).toEqual(["aborted", "completed"]);
    // A cancelled run can't be brought back, and its message never reached the stored
    // conversation.
    expect(await page.ask.promoteRun({ sessionId, runId: second })).toMatchObject({ promoted: false });
    const asked = (await test.storedMessages()).filter(({ role }) => role === "user");
    expect(asked.map(({ content }) => content)).toEqual(["First", "Third"]);
  });
});
