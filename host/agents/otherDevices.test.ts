import { join } from "node:path";
import { afterAll, beforeAll, expect, it, onTestFinished } from "vitest";
import type { CallElsewhere } from "#protocol/agent/elsewhere.ts";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { type ChatOrder, DEVICE, type DeviceOrder, type DeviceRecord } from "#protocol/api/device.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import type { Link } from "../link/link.ts";
import { answerOtherDevices } from "./otherDevices.ts";

let test: TestEngine;
/**
 * The caught handler. It is set while `beforeAll` runs, so `call` works only inside tests.
 */
let perform: (order: ChatOrder, userId: string) => Promise<unknown>;
beforeAll(async () => {
  test = await startTestEngine();
  const { engine, requests, confirmations, dataDir } = test;
  const link = {
    // Handlers of other kinds are dropped, so orders to leave work or follow a workspace can't be
    // given through this link.
    on: (kind: string, answer: typeof perform) => void (kind === "chat.call" && (perform = answer)),
  };
  answerOtherDevices({
    link: link as unknown as Pick<Link, "on">,
    engine,
    requests,
    confirmations,
    accounts: join(dataDir, "accounts"),
  });
});
afterAll(() => test.close());

/**
 * Sends one order as the person of the shared engine. With `asker` in `more` it comes from a
 * colleague instead.
 */
const call = (session_id: string, call: CallElsewhere, more: Pick<ChatOrder, "asker"> = {}) =>
  perform(
    { organization_id: test.organizationId, session_id, overrides: null, call, ...more },
    test.person.id,
  );
const start = (sessionId: string, options: object = {}) => {
  const { message, options: usual } = test.request("Hello", options);
  return call(sessionId, { kind: "start", input: { message, options: usual } });
};

it("a task from another device begins as freely as its person lets one here, but never with full access", async () => {
  const first = await test.newSession();
  // The mode asked for is taken out of the order before the start, and the new conversation gets
  // the person's usual one, still `always_ask` here.
  await start(first, { approvalMode: "full_access" });
  expect(test.engine.context.approvalMode(first)).toBe("always_ask");

  const { backend, person, workspace } = test;
  const body = { approval_grant: "full_access" };
  await backend.request("PATCH", WORKSPACE.APPROVAL_GRANT(workspace.id), { token: person.token, body });
  const page = await test.openConversation();
  // A start from this device's own page notes `full_access` as the person's usual mode, which new
  // tasks from elsewhere build on.
  await page.ask.startRun(test.request("Hello", { approvalMode: "full_access" }));
  await page.ended();
  const next = await test.newSession();
  expect(await start(next)).toMatchObject({ success: true });
  // The usual mode is `full_access` by now, yet a start from elsewhere gets no further than
  // `auto`.
  expect(test.engine.context.approvalMode(next)).toBe("auto");
  // what was decided for a conversation stays
  await start(first);
  expect(test.engine.context.approvalMode(first)).toBe("always_ask");
});

it("nobody gives leave from another device", async () => {
  const page = await test.openConversation();
  // Begun here in "ask", which makes it the mode that orders from elsewhere may keep or tighten,
  // but not loosen.
  await page.ask.startRun(test.request("Hello", { agentMode: "ask" }));
  await page.ended();
  const { sessionId } = test;
  await expect(start(sessionId, { agentMode: "agent" })).rejects.toMatchObject({ code: "FREED_THERE_ONLY" });
  expect(await start(sessionId, { agentMode: "ask" })).toMatchObject({ success: true });
  const choose = (toMode: string) => call(sessionId, { kind: "choose_mode", input: { toMode } });
  await expect(choose("agent")).rejects.toMatchObject({ code: "FREED_THERE_ONLY" });
  // The same step to "agent" that was just refused is allowed to the device's own page.
  await page.ask.notifyModeSwitched({ sessionId, organizationId: test.organizationId, toMode: "agent" });
  expect(await choose("plan")).toMatchObject({ success: true });
  // "plan", chosen from elsewhere a moment ago, now binds as well: the way back to "agent" is
  // closed from there.
  await expect(start(sessionId, { agentMode: "agent" })).rejects.toMatchObject({ code: "FREED_THERE_ONLY" });
  // how much it does without asking is bound from there as well, and never freed
  const allow = (approvalMode: string) =>
    call(sessionId, { kind: "choose_approval", input: { approvalMode } });
  await allow("always_ask");
  // The page hears of the tighter mode through the event emitted for it, exactly once.
  expect(page.payloadsOf("approval_mode")).toEqual([{ mode: "always_ask" }]);
  await expect(allow("auto")).rejects.toMatchObject({ code: "FREED_THERE_ONLY" });
  // what was sent from there in a stricter mode binds nothing else
  const other = await test.newSession();
  // The first start makes the conversation old, so the second does go through the check of modes.
  // It passes because "plan" came from elsewhere and was not set on this device.
  for (const agentMode of ["plan", "agent"])
    expect(await start(other, { agentMode })).toMatchObject({ success: true });
  const decide = (outcome: "approve" | "reject") =>
    call(sessionId, {
      kind: "decide",
      input: { batchId: "b", decisions: [{ requestId: "r", outcome, scope: "once" }] },
    });
  // Refused before any batch is looked up, so it doesn't matter that none waits. The rejection
  // does get as far as the lookup and therefore finds nothing.
  await expect(decide("approve")).rejects.toMatchObject({ code: "ALLOWED_THERE_ONLY" });
  expect(await decide("reject")).toMatchObject({ status: "not_found" });
});

it("whoever knows nothing of a message or a subagent never says that it has gone", async () => {
  const sessionId = await test.newSession();
  const input = { runId: "r" };
  // `perform` opens the session before it passes these on, so `NOT_MINE` comes from the unknown
  // run or child and not from a missing session.
  for (const asked of [
    call(sessionId, { kind: "cancel_queued", input }),
    call(sessionId, { kind: "promote", input }),
    call(sessionId, { kind: "cancel_subagent", input: { childId: "c" } }),
  ])
    await expect(asked).rejects.toMatchObject({ code: "NOT_MINE" });
});

it("a colleague's words stand under their name, and they do nothing else there", async () => {
  const sessionId = await test.newSession();
  const asker = { userId: "ben", name: "Ben", place: "share" } as const;
  const { message, options } = test.request("Which one is cheaper?");
  // The options claim to come from Ann while the order itself names Ben. The order's asker is put
  // in last and must win.
  const input = { message, options: { ...options, asker: { name: "Ann", place: "nimlet" } as const } };
  expect(await call(sessionId, { kind: "start", input }, { asker })).toMatchObject({ success: true });
  const ref = { userId: test.person.id, organizationId: test.organizationId, sessionId };
  const read = async () => (await test.engine.transcripts.readLocal(ref))?.[0];
  // Polled, because the start may be answered before the message can be read from the transcript.
  await expect
    .poll(read)
    .toMatchObject({ sender_user_id: "ben", sender_display_name: "Ben", metadata: { asker } });
  // Stopping is not among the kinds open to colleagues.
  const stop = call(sessionId, { kind: "abort", input: { entirely: true } }, { asker });
  await expect(stop).rejects.toMatchObject({ code: "FOR_OWNER_ONLY" });
});

it("no agent begins here while one of the same conversation works on another device", async () => {
  const { backend, person } = test;
  const sessionId = await test.newSession();
  const body = { username: person.phone, password: person.password, remember_me: true };
  // A second login of the same person gives the token under which the other device is registered
  // and speaks.
  const { data: login } = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body });
  const { access_token: token } = login!;
  const about = { name: "Other", device_type: "desktop", os_info: {}, capabilities: [], app_version: "1" };
  const { data: other } = await backend.request<DeviceRecord>("POST", DEVICE.REGISTER, {
    token,
    body: { fingerprint: "other", ...about },
  });
  const line = new AbortController();
  const hearing = { headers: backend.headersOf(token), signal: line.signal };
  // Opens the other device's stream of orders and leaves it open until `line.abort()`, so that the
  // device is connected when it reports its run.
  await fetch(`${backend.url}/api${DEVICE.ORDERS(other!.id)}`, hearing);
  const state = { run_id: "r", sequence: 1, revision: 1, status: "running", queue_depth: 0 };
  await backend.request("PUT", CHAT.RUN_STATE(sessionId), {
    token,
    body: { ...state, state_changed_at: new Date().toISOString() },
  });
  // The refusal arrives as an answer and not as a rejection, because `startRun` catches what the
  // session throws.
  expect(await start(sessionId)).toMatchObject({ success: false, code: "RUNS_ELSEWHERE" });
  line.abort();
});

it("what waits stays here while the device to which its workspace has gone is away", async () => {
  // The first reply hangs, so that the next message has to wait. The second would be used only if
  // that message were run here.
  const own = await startTestEngine([
    [{ text: "I begin." }, "hang"],
    [{ text: "In the folder left behind" }],
  ]);
  onTestFinished(() => own.close());
  const { backend, person, workspace, sessionId } = own;
  const page = await own.openConversation();
  await page.ask.startRun(own.request("Work"));
  // Only once the first run has reached the model is the second message sure to be queued behind
  // it.
  await expect.poll(() => own.models.requests).toHaveLength(1);
  await page.ask.startRun(own.request("Go on"));
  const login = { username: person.phone, password: person.password, remember_me: true };
  const { data } = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body: login });
  const about = { name: "Other", device_type: "desktop", os_info: {}, capabilities: [], app_version: "1" };
  const { data: other } = await backend.request<DeviceRecord>("POST", DEVICE.REGISTER, {
    token: data!.access_token,
    body: { fingerprint: "other", ...about },
  });
  const to = { device_id: other!.id };
  await backend.request("PATCH", DEVICE.BIND_SPACE(workspace.id), { token: person.token, body: to });
  // Ends the hanging run. From here on nothing but the move of the workspace holds the queued
  // message back.
  await page.ask.abortRun(sessionId);
  await page.ended();
  // Called directly on the session, as the order to follow a workspace would do.
  await own.engine.find(sessionId)!.followWorkspace();
  const { busy, queuedRunIds } = own.engine.find(sessionId)!.state();
  expect([busy, queuedRunIds]).toEqual([false, [expect.any(String)]]);
  // Still the one request from before the move: the waiting message was neither lost nor run in
  // the old folder.
  expect(own.models.requests).toHaveLength(1);

  // back again, it gets what its person sends now
  const token = data!.access_token;
  const line = new AbortController();
  const hearing = { headers: backend.headersOf(token), signal: line.signal };
  const { body } = await fetch(`${backend.url}/api${DEVICE.ORDERS(other!.id)}`, hearing);
  // Plays the other device. It has to listen before the promotion is asked for and is not awaited
  // yet, since `promoteRun` needs the answer given in here.
  const heard = (async () => {
    for await (const text of body!.pipeThrough(new TextDecoderStream())) {
      // Takes the JSON behind `data: ` from the line that mentions `chat.call`; chunks without
      // such a line are passed over.
      const [, order] = /^data: (.*"chat.call".*)$/m.exec(text) ?? [];
      if (!order) continue;
      const { id, input } = JSON.parse(order) as DeviceOrder<"chat.call">;
      const answer = { success: true, runId: "there" };
      await backend.request("POST", DEVICE.ANSWER_ORDER(other!.id, id), { token, body: { answer } });
      return input.call;
    }
    return undefined;
  })();
  const waiting = { sessionId, runId: queuedRunIds[0]! };
  expect(await page.ask.promoteRun(waiting)).toMatchObject({ promoted: true, queuedRunIds: [] });
  // The message arrives there as an ordinary start that is no longer held.
  expect(await heard).toMatchObject({ kind: "start", input: { isHeld: false } });
  line.abort();
});
