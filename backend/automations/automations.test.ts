/*
 * Drives automations through the HTTP API of a running test backend whose clock the tests move by
 * hand. A test makes a person with newPerson, creates an automation, lets time pass and takes the
 * orders that reach a host played by connect; what this host reports then shows in the tracker
 * record, the notifications and the conversations. One backend and its clock serve all the tests,
 * so each signs up its own people and reckons from the present time. The crash has to stay last.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { reportIn } from "#protocol/agent/messages.ts";
import { AGENT, type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import {
  CHAT,
  type ChatSession,
  type MessagePage,
  type RunState,
  type SessionList,
} from "#protocol/api/chat.ts";
import { DEVICE, type DeviceOrder, type DeviceRecord, type OrderAnswer } from "#protocol/api/device.ts";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import {
  type AutomationOrder,
  TRACKER,
  type TrackerPage,
  type TrackerRecord,
  type TrackerRequest,
} from "#protocol/api/tracker.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { DAY, HOUR, isoTime, MINUTE, SECOND } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/** Somebody with a workspace, whose device listens once it is asked to. */
async function newPerson() {
  const person = await backend.signUp();
  const workspace = await backend.createWorkspace(person);
  return { person, workspace, ...actionsOf(person, workspace) };
}

/**
 * Kept apart from newPerson so that onOtherDevice can build the same helpers around a second token
 * and device.
 */
function actionsOf(person: TestPerson, workspace: WorkspaceRecord) {
  const { organization_id } = workspace;
  // Reads person.token on each call, so a renewed token is used without building the helpers
  // again.
  const ask = <Data>(method: string, path: string, body?: object) =>
    backend.request<Data>(method, path, { token: person.token, body });
  const list = async () =>
    (await ask<TrackerPage>("GET", `${TRACKER.LIST}?organization_id=${organization_id}`)).data!.events;
  return {
    ask,
    list,
    /** The clock goes on, and what is due begins. */
    async pass(time: number) {
      // The order counts: the clock moves first, then the token is renewed at the new time, and
      // only then does list ask with it.
      backend.skip(time);
      await backend.renewToken(person);
      await list();
    },
    // The request is spread last and not merged deeply, so a trigger_config given by a test
    // replaces the whole default, catchup_policy included. The answer comes back unchecked, which
    // lets tests look at refusals.
    async create(request: Partial<TrackerRequest> = {}) {
      // Takes the organization's first agent unless the request names another one.
      const agents = await ask<{ agents: AgentRecord[] }>("GET", ORGANIZATION_AGENT.LIST(organization_id));
      const created = await ask<TrackerRecord>("POST", TRACKER.CREATE(organization_id, workspace.id), {
        name: "Check links",
        skill_params: { instructions: "Check all links." },
        agent_id: agents.data!.agents[0]!.id,
        trigger_type: "interval",
        trigger_config: { interval_seconds: 3600, catchup_policy: "run_once" },
        activate_on_create: true,
        ...request,
      });
      return created;
    },
    /** The one automation as it stands, with its latest run. */
    async now() {
      // Takes the first of the list, so it suits people with a single automation. With an empty
      // list, reading last_run throws.
      const [tracker] = await list();
      return { ...tracker!, run: tracker!.last_run };
    },
    // Gives the titles in the order of the answer; tests that look for the latest one take the
    // first.
    bell: async () =>
      (await ask<NotificationList>("GET", NOTIFICATIONS.LIST)).data!.notifications.map(({ title }) => title),
  };
}

type Person = Awaited<ReturnType<typeof newPerson>>;

/** A host that answers orders, and says how its agents' runs go. */
async function connect({ person, workspace, ask }: Person, answer: (order: DeviceOrder) => OrderAnswer) {
  // Listens on the device named in the workspace it is given, which is how onOtherDevice gets a
  // host of its own.
  const id = workspace.device_id!;
  const end = new AbortController();
  const orders = new Array<DeviceOrder>();
  // Stands for the next order to come and is replaced after each one, so a waiter has to read the
  // variable again on every round.
  let waiting = Promise.withResolvers<void>();
  // The response stays open as a stream of events until close aborts it, so only its headers are
  // awaited here.
  const response = await fetch(`${backend.url}/api${DEVICE.ORDERS(id)}`, {
    headers: backend.headersOf(person.token),
    signal: end.signal,
  });
  const stream = response.body!.pipeThrough(new TextDecoderStream());
  // Runs beside the test without being awaited. The abort in close makes the reading reject, and
  // the catch at the end keeps this from surfacing as an unhandled rejection.
  void (async () => {
    for await (const text of stream)
      for (const [, data] of text.matchAll(/^data: (.*)$/gm)) {
        const order = JSON.parse(data!) as DeviceOrder;
        // The answer is sent before the order is recorded, so whoever gets an order from the
        // helper below knows that the backend has already had the reply.
        await ask("POST", DEVICE.ANSWER_ORDER(id, order.id), answer(order));
        // The order is stored before the waiters wake, since they look at the length again; the
        // fresh promise then serves those who need more orders.
        orders.push(order);
        waiting.resolve();
        waiting = Promise.withResolvers<void>();
      }
  })().catch(() => undefined);
  // Rises over all reports of this connection, so a later report has a higher revision than the
  // one before it even though sequence stays at 1.
  let revision = 0;
  return {
    orders,
    // Counts from 1 and doesn't use orders up: order() gives the first one again however many have
    // come since. If too few arrive, it waits until the test times out.
    async order(count = 1): Promise<AutomationOrder> {
      while (orders.length < count) await waiting.promise;
      return orders[count - 1]!.input as AutomationOrder;
    },
    // more is spread last, so a test can add an error_class or put another sequence in place of 1.
    report: (
      { session_id }: AutomationOrder,
      run_id: string,
      status: RunState["status"],
      more: object = {},
    ) =>
      ask("PUT", CHAT.RUN_STATE(session_id), {
        run_id,
        sequence: 1,
        revision: ++revision,
        status,
        queue_depth: 0,
        state_changed_at: isoTime(backend.now()),
        ...more,
      }),
    // Ends only the stream; reports still go through, as they are requests of their own.
    close: () => end.abort(),
  };
}

/** The same person, signed in on a device that has none of their workspaces. */
async function onOtherDevice({ person, workspace }: Person): Promise<Person> {
  const { phone: username, password } = person;
  const { data } = await backend.request<LoginResult>("POST", AUTH.LOGIN, {
    body: { username, password, remember_me: true },
  });
  // A copy with the new token, so the first person's helpers keep working with theirs.
  const other = { ...person, ...data!, token: data!.access_token };
  const { data: device } = await backend.request<DeviceRecord>("POST", DEVICE.REGISTER, {
    token: other.token,
    body: {
      fingerprint: "phone",
      name: "Phone",
      device_type: "mobile",
      os_info: {},
      capabilities: [],
      app_version: "1",
    },
  });
  // Changes the device only in this copy. For the backend the workspace stays with its first
  // device until a test binds it anew.
  const place = { ...workspace, device_id: device!.id };
  return { person: other, workspace: place, ...actionsOf(other, place) };
}

/**
 * Accepts a run by naming the agent run that it started; other orders, such as automation.stop,
 * get an empty answer.
 */
const begins = (order: DeviceOrder): OrderAnswer =>
  order.kind === "automation.run"
    ? { answer: { agent_run_id: `run of ${(order.input as AutomationOrder).run_id}` } }
    : { answer: null };
/**
 * Has to build the same text as begins, because reports refer to the run by that name: run_id "7"
 * becomes "run of 7" in both.
 */
const runOf = ({ run_id }: AutomationOrder) => `run of ${run_id}`;

describe("an automation", () => {
  it("begins at its time in a conversation of its own, and reports", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    await ada.create();
    expect(await ada.now()).toMatchObject({ status: "active", total_runs: 0 });
    // The interval is 3600 seconds, so one second more puts the clock just past the first due
    // time.
    await ada.pass(HOUR + SECOND);
    const order = await device.order();
    expect(order).toMatchObject({ instructions: "Check all links.", workspace_id: ada.workspace.id });

    await device.report(order, runOf(order), "waiting_user");
    expect((await ada.now()).run).toMatchObject({ status: "running", is_waiting: true });
    expect(await ada.bell()).toEqual(["「Check links」在等你处理"]);
    // Going on after the wait also takes back the notice that asked for the person.
    await device.report(order, runOf(order), "running");
    expect(await ada.bell()).toEqual([]);

    // The message is stored before the run is reported as completed, so that its text is there to
    // become the report.
    await ada.ask("PUT", CHAT.PUT_MESSAGE(order.session_id, "answer"), {
      id: "answer",
      role: "assistant",
      created_at: isoTime(backend.now()),
      content: "Two links are broken.",
    });
    await device.report(order, runOf(order), "completed");
    expect(await ada.now()).toMatchObject({
      success_runs: 1,
      has_active_run: false,
      run: { status: "completed", report: "Two links are broken.", is_unread: true },
    });
    expect(await ada.bell()).toEqual(["「Check links」执行完成"]);

    // nobody needs to be told what stands before them
    const view = vi.spyOn(backend.gateway, "sessionsInView").mockReturnValue([order.session_id]);
    // Takes the same run through running and completed once more while its conversation is in
    // view. The earlier notice disappears and no new one follows.
    for (const status of ["running", "completed"] as const) await device.report(order, runOf(order), status);
    expect(await ada.bell()).toEqual([]);
    // The backend is shared, so a mock left in place would silence notices in later tests.
    view.mockRestore();

    // what the person writes there later is no run of the automation
    await device.report(order, "later", "failed", { sequence: 2 });
    // The id "later" isn't the one that begins handed out, so its failure leaves fail_runs at 0.
    // success_runs is 1 although completed was reported twice for the same run.
    expect(await ada.now()).toMatchObject({ success_runs: 1, fail_runs: 0 });
    const sessions = await ada.ask<SessionList>("GET", `${CHAT.SESSIONS}?space_id=${ada.workspace.id}`);
    // Conversations of automations are kept out of the ordinary list of the workspace.
    expect(sessions.data!.sessions).toEqual([]);
    device.close();
  });

  it("tells what came of it in the conversation in which it was made, the last that nobody has read", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    const { organization_id, id: workspace_id } = ada.workspace;
    const made = await ada.ask<ChatSession>("POST", CHAT.CREATE, { organization_id, workspace_id });
    const sessionId = made.data!.id;
    // The conversation first gets a finished run of its own, which gives look a terminal revision
    // to mark as read.
    const idle = { run_id: "r", sequence: 1, queue_depth: 0, state_changed_at: isoTime(backend.now()) };
    await ada.ask("PUT", CHAT.RUN_STATE(sessionId), { ...idle, revision: 2, status: "completed" });
    // A message without content, such as one that only carries a report, is shown by what reportIn
    // makes of it.
    const told = async () =>
      (await ada.ask<MessagePage>("GET", CHAT.MESSAGES(sessionId))).data!.messages.map(
        (message) => message.content || reportIn(message),
      );
    const read = () => ada.ask<ChatSession>("GET", CHAT.SESSION(sessionId)).then(({ data }) => data!);
    // Reads the latest finished revision and sends it back as read, as a client does when a person
    // opens the conversation.
    const look = async () => {
      const { latest_completed_terminal_revision: terminal_revision } = (await read()).read_state!;
      await ada.ask("PUT", CHAT.READ(sessionId), { run_sequence: 1, terminal_revision });
    };
    // Everything is read before the automation exists, so an unread reply later on can only come
    // from its runs.
    await look();
    await ada.create({ from_session_id: sessionId });
    // The first run fails without words and leaves one message. The second takes that message's
    // place, as nobody has read it, so the count stays 1. After look has marked it as read, the
    // third adds a message of its own and the count becomes 2.
    for (const [run, words] of ["", "One link.", "Two links."].entries()) {
      await ada.pass(HOUR + SECOND);
      const order = await device.order(run + 1);
      const created_at = isoTime(backend.now());
      if (words)
        await ada.ask("PUT", CHAT.PUT_MESSAGE(order.session_id, "answer"), {
          id: "answer",
          role: "assistant",
          created_at,
          content: words,
        });
      await device.report(order, runOf(order), words ? "completed" : "failed");
      expect(await read()).toMatchObject({ has_unread_reply: true, message_count: run === 2 ? 2 : 1 });
      if (run === 1) await look();
    }
    expect(await told()).toEqual(["One link.", "Two links."]);

    const other = await newPerson();
    // A conversation of somebody else answers like one that doesn't exist.
    expect(await other.create({ from_session_id: sessionId })).toMatchObject({ code: "NOT_FOUND" });
    device.close();
  });

  it("waits for a device that is away, and begins once for a whole weekend", async () => {
    const ada = await newPerson();
    await ada.create();
    // At one run an hour, 48 times fall due in two days, yet run_once makes a single run of them.
    await ada.pass(2 * DAY + 5 * MINUTE);
    expect(await ada.now()).toMatchObject({ run: { status: "waiting_device" }, total_runs: 1 });
    await ada.pass(DAY);
    // Another 24 due times pass while that run still waits, and no second one is added.
    expect(await ada.now()).toMatchObject({ total_runs: 1 });
    // The phone is signed in as the same person, but the workspace isn't bound to it, so it must
    // not get the order.
    const other = await connect(await onOtherDevice(ada), begins);
    expect(await ada.now()).toMatchObject({ run: { status: "waiting_device" } });
    const device = await connect(ada, begins);
    const { missed_at } = await device.order();
    // The clock now stands at 3 days and 5 minutes. The first due time, after one hour, lies 2
    // days, 23 hours and 5 minutes back and passes; the last one before the first look, at 48
    // hours, would not.
    expect(backend.now() - Date.parse(missed_at!)).toBeGreaterThan(2 * DAY);
    await expect.poll(async () => (await ada.now()).run).toMatchObject({ status: "running", missed_at });
    expect(other.orders).toEqual([]);
    other.close();
    expect(device.orders).toHaveLength(1);
    device.close();
  });

  it("passes by where its person wants nothing later, and says so", async () => {
    const ada = await newPerson();
    const trigger_config = { interval_seconds: 3600, catchup_policy: "skip" };
    await ada.create({ trigger_config });
    await ada.pass(2 * HOUR + 30 * MINUTE);
    // The times after one and two hours have both gone by, the later one by 30 minutes, so both
    // are counted as missed and no run is made.
    expect(await ada.now()).toMatchObject({ total_runs: 0, schedule_config: { _missed_count: 2 } });
    // due on time, but its device comes too late
    await ada.pass(31 * MINUTE);
    // The clock is now at 3 hours and 1 minute. Being one minute late is still on time, so a run
    // is made and waits for its device.
    expect(await ada.now()).toMatchObject({ run: { status: "waiting_device" } });
    await ada.pass(15 * MINUTE);
    const device = await connect(ada, begins);
    // The device connects at 3 hours and 16 minutes, which is too late under "skip". The waiting
    // run is counted as the third missed one, and no order goes out.
    await expect.poll(async () => (await ada.now()).schedule_config["_missed_count"]).toBe(3);
    expect(device.orders).toEqual([]);
    device.close();
  });

  it("works on two things at once on a device, those that wait for a person apart", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    for (const name of ["One", "Two", "Three"]) await ada.create({ name });
    await ada.pass(HOUR + SECOND);
    // Waits until two orders are there and takes the second; for what follows, either of the two
    // would do.
    const first = await device.order(2);
    await ada.list();
    // All three are due, but the third is held back while two are at work, even after another
    // request.
    expect(device.orders).toHaveLength(2);
    // A run that waits for its person no longer takes up one of the two places, so the third
    // automation can begin.
    await device.report(first, runOf(first), "waiting_user");
    await ada.list();
    await device.order(3);
    device.close();
  });

  it("says why a run failed, and is paused after five in a row for which nothing else can be blamed", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    await ada.create({ trigger_type: "manual", trigger_config: {} });
    const { id } = await ada.now();
    // Three failures with causes outside the automation come first, then the five that count. Were
    // all of them counted, the automation would be paused after the second LLM_ERROR, and the
    // check for "active" at the start of the next round would fail.
    const reasons = ["INTERRUPTED", "NETWORK_ERROR", "USAGE_LIMIT", ...Array<string>(5).fill("LLM_ERROR")];
    for (const [before, error_class] of reasons.entries()) {
      expect((await ada.now()).status).toBe("active");
      await ada.ask("POST", TRACKER.TRIGGER(id));
      const order = await device.order(before + 1);
      // a host that ended, or was away for long, gives no reason
      if (before === 0) await device.report(order, runOf(order), "interrupted");
      else await device.report(order, runOf(order), "failed", { error_class });
      // In the first round no error_class was sent, so INTERRUPTED has to come from the status
      // alone.
      expect((await ada.now()).run).toMatchObject({ status: "failed", error_class });
    }
    // fail_runs counts all eight failures, while the pause rests on the last five.
    expect(await ada.now()).toMatchObject({ status: "paused", fail_runs: 8 });
    expect((await ada.bell())[0]).toBe("「Check links」连续失败，已暂停");
    device.close();
  });

  it("stops where its agent works, also once its workspace has gone to another device", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    await ada.create({ trigger_type: "manual", trigger_config: {} });
    const { id } = await ada.now();
    await ada.ask("POST", TRACKER.TRIGGER(id));
    const order = await device.order();
    await device.report(order, runOf(order), "running");
    // Only the workspace with the phone's device_id is needed, to bind the real one to that device
    // in the next step.
    const { workspace } = await onOtherDevice(ada);
    await ada.ask("PATCH", DEVICE.BIND_SPACE(workspace.id), { device_id: workspace.device_id! });
    await ada.ask("POST", TRACKER.CANCEL_RUN(id, order.run_id));
    // The stop goes to the device on which the run began, not to the one that now has the
    // workspace.
    expect(device.orders.at(-1)).toMatchObject({ kind: "automation.stop", input: { run_id: order.run_id } });
    device.close();
  });

  it("ends a run for which nobody comes in half a day", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    await ada.create({ trigger_type: "manual", trigger_config: {} });
    await ada.ask("POST", TRACKER.TRIGGER((await ada.now()).id));
    const order = await device.order();
    await device.report(order, runOf(order), "waiting_user");
    // One second beyond the twelve hours that a run may wait for its person.
    await ada.pass(12 * HOUR + SECOND);
    // The first order began the run; the second is the one that stops it.
    await device.order(2);
    expect(device.orders.at(-1)).toMatchObject({ kind: "automation.stop", input: { run_id: order.run_id } });
    const ended = { status: "cancelled", error_class: "UNANSWERED" };
    await expect.poll(async () => (await ada.now()).run).toMatchObject(ended);
    // whoever comes back hears of it, also when the device has the last word
    expect((await ada.bell())[0]).toBe("「Check links」等了 12 小时无人处理，已停止");
    // The device's own "cancelled" arrives after the backend has ended the run. It must neither
    // wipe out UNANSWERED nor add a second notice.
    await device.report(order, runOf(order), "cancelled");
    expect((await ada.now()).run).toMatchObject(ended);
    expect(await ada.bell()).toHaveLength(1);
    device.close();
  });

  it("that is paused while it waits for its device doesn't begin any more", async () => {
    const ada = await newPerson();
    await ada.create();
    await ada.pass(HOUR + SECOND);
    const { id, run } = await ada.now();
    expect(run).toMatchObject({ status: "waiting_device" });
    await ada.ask("POST", TRACKER.PAUSE(id));
    // Pausing also cancels the run that the schedule had made, as it has not begun yet.
    expect(await ada.now()).toMatchObject({ status: "paused", run: { status: "cancelled" } });
    // somebody who begins it by hand wants it all the same
    await ada.ask("POST", TRACKER.TRIGGER(id));
    await ada.ask("POST", TRACKER.PAUSE(id));
    // No device is connected, so the run begun by hand is still waiting when the pause comes, and
    // it has to survive it. The trigger works although the automation is paused.
    expect((await ada.now()).run?.status).not.toBe("cancelled");
  });

  it("keeps its time when only what happens to missed ones changes", async () => {
    const ada = await newPerson();
    const interval = { interval_seconds: 3600 };
    await ada.create({ trigger_config: interval });
    const { id, next_run_at } = await ada.now();
    // Half an hour makes the difference visible: a time reckoned anew would lie 90 minutes after
    // creation instead of 60.
    await ada.pass(30 * MINUTE);
    const trigger_config = { ...interval, catchup_policy: "skip" };
    await ada.ask("PUT", TRACKER.UPDATE(id), { trigger_type: "interval", trigger_config });
    expect(await ada.now()).toMatchObject({ next_run_at, schedule_config: trigger_config });
  });

  it("comes once at a time of its own, and begins anew with another one", async () => {
    const ada = await newPerson();
    // Reads the clock on each call, so the second use gives a time that again lies an hour ahead.
    const at = (later: number) => ({ at: isoTime(backend.now() + later) });
    await ada.create({ trigger_type: "at", trigger_config: at(HOUR) });
    await ada.pass(HOUR + MINUTE);
    const { id, ...ended } = await ada.now();
    // The single time is used up, so the automation is disabled although its run may still wait
    // for a device.
    expect(ended).toMatchObject({ status: "disabled", total_runs: 1 });
    // Resuming can't help, since the only time lies in the past; a new time makes it active again
    // without a resume.
    expect(await ada.ask("POST", TRACKER.RESUME(id))).toMatchObject({ status: 409, code: "TIME_PASSED" });
    await ada.ask("PUT", TRACKER.UPDATE(id), { trigger_type: "at", trigger_config: at(HOUR) });
    expect(await ada.now()).toMatchObject({ status: "active" });
  });
});

describe("automations", () => {
  it("rest with their agent, and outlive their workspace without working", async () => {
    const ada = await newPerson();
    const { organization_id } = ada.workspace;
    const agent = await ada.ask<AgentRecord>("POST", AGENT.CREATE, { organization_id, name: "Ledger" });
    await ada.create({ agent_id: agent.data!.id });
    await ada.ask("DELETE", AGENT.DETAIL(agent.data!.id));
    const { id, status } = await ada.now();
    // The automation isn't deleted with its agent but paused, and it can't be resumed while that
    // agent is gone.
    expect(status).toBe("paused");
    expect(await ada.ask("POST", TRACKER.RESUME(id))).toMatchObject({ code: "AGENT_RESTS" });

    const other = await backend.createWorkspace(ada.person);
    await ada.ask("DELETE", WORKSPACE.DELETE(ada.workspace.id));
    // The record stays in the list with its workspace set to null.
    expect(await ada.now()).toMatchObject({ status: "paused", workspace_id: null });
    expect(other.id).not.toBe(ada.workspace.id);
  });

  it("leave their conversations behind until their person deletes these, too", async () => {
    const ada = await newPerson();
    const device = await connect(ada, begins);
    await ada.create();
    const { id } = await ada.now();
    await ada.ask("POST", TRACKER.TRIGGER(id));
    const { session_id } = await device.order();
    // The history can be deleted only once the automation itself has been; before that the call
    // finds nothing.
    expect(await ada.ask("DELETE", TRACKER.DELETE_HISTORY(id))).toMatchObject({ status: 404 });

    await ada.ask("DELETE", TRACKER.DELETE(id));
    // Deleting stops the run at work, so the device gets a second order, for the same
    // conversation.
    expect(device.orders[1]).toMatchObject({ kind: "automation.stop", input: { session_id } });
    expect(await ada.now()).toMatchObject({ status: "archived", next_run_at: null, has_active_run: false });
    // An archived automation answers as if it weren't there when somebody tries to start it,
    // though it is still listed.
    for (const path of [TRACKER.RESUME(id), TRACKER.TRIGGER(id)])
      expect(await ada.ask("POST", path)).toMatchObject({ status: 404 });
    // The conversation can still be read until the history is deleted as well; after that, both it
    // and the record are gone.
    expect(await ada.ask("GET", CHAT.SESSION(session_id))).toMatchObject({ status: 200 });

    await ada.ask("DELETE", TRACKER.DELETE_HISTORY(id));
    expect(await ada.list()).toEqual([]);
    expect(await ada.ask("GET", CHAT.SESSION(session_id))).toMatchObject({ status: 404 });
    device.close();

    // what has never begun leaves nothing
    await ada.create();
    // Without a run there is no conversation to keep, so deleting removes the record at once
    // instead of archiving it.
    await ada.ask("DELETE", TRACKER.DELETE((await ada.now()).id));
    expect(await ada.list()).toEqual([]);
  });

  it("overwrite nothing that another window has saved, whatever their switches and runs did", async () => {
    const ada = await newPerson();
    await ada.create();
    // The edition is read once and used for both saves, as two windows opened at the same time
    // would do.
    const { id, edition } = await ada.now();
    const save = (name: string) =>
      ada.ask<TrackerRecord>("PUT", TRACKER.UPDATE(id), { name, expected_edition: edition });
    await ada.ask("POST", TRACKER.PAUSE(id));
    await ada.ask("POST", TRACKER.TRIGGER(id));
    // Pausing and triggering in between have not changed the edition, so this save goes through.
    // It raises the edition itself, which is why the next save with the old one is refused.
    expect((await save("One")).data).toMatchObject({ name: "One" });
    expect(await save("Two")).toMatchObject({ status: 409, code: "VERSION_CONFLICT" });
    expect(await ada.now()).toMatchObject({ name: "One" });
  });

  it("belong to their person alone", async () => {
    const [ada, bob] = [await newPerson(), await newPerson()];
    await ada.create();
    const { id } = await ada.now();
    // Reading, starting and deleting all answer 404, so another person doesn't learn that the id
    // exists.
    for (const [method, path] of [
      ["GET", TRACKER.DETAIL(id)],
      ["POST", TRACKER.TRIGGER(id)],
      ["DELETE", TRACKER.DELETE(id)],
    ] as const)
      expect((await bob.ask(method, path)).status).toBe(404);
    // The path names Bob's own organization and workspace; only the body points to Ada's
    // workspace, and that has to be checked, too.
    expect(await bob.create({ workspace_id: ada.workspace.id })).toMatchObject({ status: 404 });
  });

  // The cases override single fields of an otherwise valid request, so the expected code can only
  // come from the field that was changed.
  it.each([
    [{ trigger_type: "cron", trigger_config: { cron_expression: "@daily" } }, "SCHEDULE_INVALID"],
    [{ trigger_type: "interval", trigger_config: { interval_seconds: 30 } }, "TOO_OFTEN"],
    [{ trigger_type: "at", trigger_config: { at: "2020-01-01T00:00:00Z" } }, "TIME_PASSED"],
    [{ name: " " }, "VALIDATION_ERROR"],
  ])("refuse %j and leave nothing behind", async (request, code) => {
    const ada = await newPerson();
    expect(await ada.create(request)).toMatchObject({ code });
    // The refusal has to come before anything is stored.
    expect(await ada.list()).toEqual([]);
  });

  it("don't wait for days when the clock is set back", async () => {
    const ada = await newPerson();
    await ada.pass(3 * DAY);
    await ada.create();
    // The first run was set for an hour after creation. With the clock three days back it would
    // lie 73 hours ahead, so it has to be brought within one interval again.
    await ada.pass(-3 * DAY);
    const { next_run_at } = await ada.now();
    expect(Date.parse(next_run_at!) - backend.now()).toBeLessThanOrEqual(HOUR);
  });
});

// the last one: nobody can sign up after a crash
it("keeps its run over a crash between its time and its begin, and orders the same one again", async () => {
  const ada = await newPerson();
  // Answers with an error instead of an agent run, so the order is delivered but the run never
  // begins.
  const lost = await connect(ada, () => ({ code: "TASK_TIMEOUT", message: "" }));
  await ada.create();
  await ada.pass(HOUR + SECOND);
  const first = await lost.order();
  // The first connection is closed before the crash, so the order after it can only reach the new
  // one.
  lost.close();
  await backend.crash();
  const device = await connect(ada, begins);
  // The same run and the same conversation show that the run was stored before it was ordered and
  // that the restart made no second one.
  expect(await device.order()).toMatchObject({ run_id: first.run_id, session_id: first.session_id });
  device.close();
});
