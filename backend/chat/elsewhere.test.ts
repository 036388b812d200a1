/*
 * Plays several devices of one person against a running test backend, to check which of them may
 * work in a conversation and what becomes of a run that another device has displaced. Each played
 * device signs in, registers, and then holds a stream of orders open, which it answers in the
 * background while the test sends claims, run reports and messages through its helpers. The
 * helpers read the shared session when they are called, so they act on the conversation that was
 * made for the current test.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { CHAT, type ChatSession, type MessagePage, type RunStateAnswer } from "#protocol/api/chat.ts";
import { DEVICE, type ChatOrder, type DeviceOrder, type DeviceRecord } from "#protocol/api/device.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ada: TestPerson;
let session: ChatSession;
beforeAll(async () => {
  backend = await startTestBackend();
  ada = await backend.signUp();
});
afterAll(() => backend.close());
// A new session for each test keeps claims and run states from reaching the next one; backend and
// person are shared.
beforeEach(async () => {
  const workspace = await backend.createWorkspace(ada);
  const place = { organization_id: workspace.organization_id, workspace_id: workspace.id };
  session = (await backend.request<ChatSession>("POST", CHAT.CREATE, { token: ada.token, body: place }))
    .data!;
});

/** One of Ada's computers, where she is signed in by herself. It answers each order with null. */
async function startDevice(fingerprint: string) {
  const body = { username: ada.phone, password: ada.password, remember_me: true };
  const login = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body });
  const token = login.data!.access_token;
  const ask = <Data>(method: string, path: string, input?: object) =>
    backend.request<Data>(method, path, { token, body: input });
  const { data: device } = await ask<DeviceRecord>("POST", DEVICE.REGISTER, {
    fingerprint,
    name: fingerprint,
    device_type: "desktop",
    os_info: {},
    capabilities: [],
    app_version: "1",
  });
  const line = new AbortController();
  const orders = new Array<ChatOrder["call"]>();
  const response = await fetch(`${backend.url}/api${DEVICE.ORDERS(device!.id)}`, {
    headers: backend.headersOf(token),
    signal: line.signal,
  });
  // Not awaited, since the loop lasts as long as the stream. Cutting the line makes the read fail,
  // and the catch keeps that from surfacing as an unhandled rejection.
  void (async () => {
    for await (const text of response.body!.pipeThrough(new TextDecoderStream()))
      for (const [, data] of text.matchAll(/^data: (.*)$/gm)) {
        const order = JSON.parse(data!) as DeviceOrder<"chat.call">;
        // Noted before the answer goes out: a take-over waits for that answer, so the order is in
        // the list once the take-over returns.
        orders.push(order.input.call);
        await ask("POST", DEVICE.ANSWER_ORDER(device!.id, order.id), { answer: null });
      }
  })().catch(() => undefined);
  // Counts up with each report of this device, so two reports with the same sequence still differ.
  let revision = 0;
  return {
    id: device!.id,
    orders,
    ask,
    cut: () => line.abort(),
    claim: async (run_id: string) => (await ask("POST", CHAT.CLAIM(session.id), { run_id })).code ?? "free",
    report: async (run_id: string, sequence: number, status: string) => {
      const state_changed_at = new Date(backend.now()).toISOString();
      const state = { run_id, sequence, revision: ++revision, status, queue_depth: 0, state_changed_at };
      return (await ask<RunStateAnswer>("PUT", CHAT.RUN_STATE(session.id), state)).data!;
    },
    say: (id: string, agent_run_id: string) =>
      ask("PUT", CHAT.PUT_MESSAGE(session.id, id), {
        id,
        role: "assistant",
        created_at: new Date(backend.now()).toISOString(),
        content: id,
        agent_run_id,
      } satisfies StoredMessage),
  };
}

async function words() {
  const { data } = await backend.request<MessagePage>("GET", CHAT.MESSAGES(session.id), { token: ada.token });
  return data!.messages.map(({ id }) => id);
}

it("lets one device work in a conversation at a time, and the next one as soon as that has ended", async () => {
  const [desk, laptop] = [await startDevice("desk"), await startDevice("laptop")];
  expect(await desk.claim("a")).toBe("free");
  // it has not begun yet
  expect(await laptop.claim("b")).toBe("RUNS_ELSEWHERE");
  await desk.report("a", 1, "running");
  expect(await laptop.claim("b")).toBe("RUNS_ELSEWHERE");
  // A claim is refused only for the sake of another device, so the one at work may line up its
  // next run.
  expect(await desk.claim("a2")).toBe("free");
  await desk.report("a", 1, "completed");
  // This report settles the claim for "a2". Without it the last known run would still be "a", and
  // the open claim would keep the laptop out until it ran out.
  await desk.report("a2", 2, "completed");
  expect(await laptop.claim("b")).toBe("free");
});

it("lets no agent begin by itself on a device that its workspace has left", async () => {
  const [desk, laptop] = [await startDevice("desk"), await startDevice("laptop")];
  const claim = (device: typeof desk) =>
    device.ask("POST", CHAT.CLAIM(session.id), { run_id: "a", begins_itself: true });
  const bind = { device_id: laptop.id };
  expect((await desk.ask("PATCH", DEVICE.BIND_SPACE(session.workspace_id!), bind)).status).toBe(200);
  // The refusal comes before a claim is stored, so the laptop can claim the same run right after.
  expect(await claim(desk)).toMatchObject({ code: "RUNS_ELSEWHERE" });
  expect(await claim(laptop)).toMatchObject({ status: 200 });
});

it.each([
  ["stops there when its person goes on elsewhere", (_device: { cut(): void }) => undefined, ["abort"]],
  ["holds up nobody once it can't be reached", (device: { cut(): void }) => device.cut(), []],
])("a device that works %s, and what it still brings stands with its run", async (_name, change, orders) => {
  const [desk, laptop] = [await startDevice("desk"), await startDevice("laptop")];
  await desk.claim("a");
  await desk.report("a", 1, "running");
  await desk.say("a1", "a");
  change(desk);
  if (orders.length > 0) await laptop.ask("POST", CHAT.TAKE_OVER(session.id));
  // Polled because a cut line may take a moment to be noticed; a refused claim stores nothing, so
  // asking again is harmless.
  await expect.poll(() => laptop.claim("b")).toBe("free");
  expect(desk.orders.map(({ kind }) => kind)).toEqual(orders);

  await laptop.report("b", 2, "running");
  await laptop.say("b1", "b");
  await desk.say("a2", "a");
  await laptop.say("b2", "b");
  await desk.say("a3", "a");
  // Messages stand by run, not by arrival: "a2" came after "b1" but is listed before it.
  expect(await words()).toEqual(["a1", "a2", "a3", "b1", "b2"]);
  // The late report leaves "b" in place, and its answer tells the desk which run has displaced its
  // own.
  expect(await desk.report("a", 1, "running")).toMatchObject({
    is_taken_over: true,
    run_state: { run_id: "b", status: "running" },
  });
  expect(await laptop.report("b", 2, "completed")).not.toHaveProperty("is_taken_over");
});
