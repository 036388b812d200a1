import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fromFrame, toFrame } from "#protocol/host/frames.ts";
import type { PageMessage } from "#protocol/host/messages.ts";
import type { PageStart } from "#protocol/host/environment.ts";
import { upsertHostTurnState } from "../agentEngine.ts";
import { createBridge } from "./bridge.ts";
import { connectToHost } from "./connection.ts";

/** A websocket whose other end is the test. */
class FakeSocket extends EventTarget {
  sent: PageMessage[] = [];
  send(frame: string | Uint8Array) {
    this.sent.push(fromFrame(frame) as PageMessage);
  }
  /** A host of another name was started again. */
  open(host = "first") {
    this.answer({ type: "hello", host });
  }
  close() {
    this.dispatchEvent(new Event("close"));
  }
  answer(message: object) {
    this.dispatchEvent(new MessageEvent("message", { data: toFrame(message) }));
  }
}

let sockets: FakeSocket[];
let connection: ReturnType<typeof connectToHost>;
const latest = () => sockets.at(-1)!;

beforeEach(() => {
  vi.useFakeTimers();
  sockets = [];
  const createSocket = () => {
    sockets.push(new FakeSocket());
    return latest() as unknown as WebSocket;
  };
  connection = connectToHost("ws://host", { createSocket });
});
afterEach(() => vi.useRealTimers());

function openBridge() {
  const start = { platform: "linux", arch: "x64" } as PageStart;
  return createBridge({ connection, start, window, isDevelopment: false });
}

test("a host that restarts loses only the answers under way", async () => {
  const heard = vi.fn();
  connection.listen("system:onResume", heard);
  const early = connection.call("a", [1]);
  latest().open();
  expect(latest().sent).toEqual([
    { type: "listen", channel: "system:onResume" },
    { type: "call", id: 2, channel: "a", args: [1] },
  ]);

  latest().close();
  await expect(early).rejects.toThrow("went away");
  const late = connection.call("b", []);
  await vi.advanceTimersByTimeAsync(100);
  latest().open();
  expect(latest().sent).toMatchObject([{ channel: "system:onResume" }, { channel: "b" }]);

  latest().answer({ type: "event", channel: "system:onResume" });
  latest().answer({ type: "reply", id: 3, reply: "done" });
  expect(await late).toBe("done");
  expect(heard).toHaveBeenCalledOnce();
});

test("a host that is back hears again what it must know before anything that waited for it", async () => {
  const call = (channel: string, ...args: unknown[]) => connection.call(channel, args).catch(() => undefined);
  const told = vi.fn(({ isNew }) => void call("agentEngine:upsertHostTurnState", { isNew }));
  openBridge().system?.onHostBack?.(told);
  latest().open();
  expect(told).not.toHaveBeenCalled();

  for (const [host, isNew] of [
    ["first", false],
    ["second", true],
  ] as const) {
    latest().close();
    void call("agentEngine:start");
    await vi.advanceTimersByTimeAsync(100);
    latest().open(host);
    expect(latest().sent).toMatchObject([
      { channel: "agentEngine:upsertHostTurnState", args: [{ isNew }] },
      { channel: "agentEngine:start" },
    ]);
  }
});

test("what a caller leaves out at the end is not sent as null", () => {
  latest().open();
  void connection.call("checkpoint:listCommits", ["/work", undefined]);
  connection.post("b", [undefined, 1, undefined]);
  expect(latest().sent).toMatchObject([{ args: ["/work"] }, { args: [null, 1] }]);
});

test("a host that stays away is reported", async () => {
  latest().close();
  const call = expect(connection.call("a", [])).rejects.toThrow("can't be reached");
  await vi.advanceTimersByTimeAsync(16_000);
  await call;
});

test("each subscription ends by itself, also when one listener subscribed twice", () => {
  latest().open();
  const heard = vi.fn();
  const first = connection.listen("a", heard);
  const second = connection.listen("a", heard);
  first();
  first();
  latest().answer({ type: "event", channel: "a", payload: 1 });
  second();
  latest().answer({ type: "event", channel: "a", payload: 2 });
  expect(heard.mock.calls).toEqual([[1]]);
  expect(latest().sent.at(-1)).toEqual({ type: "unlisten", channel: "a" });
});

test("terminal events reach those who listen to their space", () => {
  latest().open();
  const { pty } = openBridge();
  const [here, anywhere] = [vi.fn(), vi.fn()];
  pty?.onAgentSessionCreated?.("space-1", here);
  pty?.onAgentSessionCreated?.(anywhere);
  (pty as unknown as Record<string, (spaceId: string) => () => void>).onAgentSessionCreated!("space-1")();
  for (const spaceId of ["space-1", "space-2"]) {
    latest().answer({ type: "event", channel: "pty:onAgentSessionCreated", payload: { spaceId } });
  }
  expect([here.mock.calls.length, anywhere.mock.calls.length]).toEqual([1, 2]);
});

test.each<[operation: string, payload: unknown, complaint: string | null]>([
  ["executeModeSwitch", null, "expected an object"],
  ["executeModeSwitch", { sessionId: "s" }, "proposalId must be a non-empty string"],
  [
    "executeModeSwitch",
    { sessionId: " ", proposalId: "p", outcome: "later" },
    "outcome must be approved or cancelled",
  ],
  [
    "notifyModeSwitched",
    { sessionId: "s", toMode: "m", fromMode: 1 },
    "fromMode must be a string when provided",
  ],
  [
    "notifyApprovalModeChanged",
    { sessionId: "s", approvalMode: "" },
    "approvalMode must be a non-empty string",
  ],
  ["invalidateAgentConfigCache", undefined, null],
  ["invalidateAgentConfigCache", [], "expected an object"],
  ["upsertHostTurnState", { agent: { id: " " } }, "agent.id must be a non-empty string"],
  ["upsertHostTurnState", { agent: { id: "a", detail: [] } }, "agent.detail must be an object"],
  ["upsertHostTurnState", { workspace: [] }, "workspace must be an object"],
  ["upsertHostTurnState", {}, "agent or workspace required"],
  ["upsertHostTurnState", { workspace: { id: "w" } }, null],
])("%s(%j): %s", async (operation, payload, complaint) => {
  latest().open();
  const engine = openBridge().agentEngine as Record<string, (payload: unknown) => Promise<unknown>>;
  const call = engine[operation]!(payload);
  if (complaint) await expect(call).rejects.toThrow(`Invalid ${operation} payload: ${complaint}`);
  expect(latest().sent).toHaveLength(complaint ? 0 : 1);
});

test("a turn state that the engine refuses troubles nobody", async () => {
  window.Norvane = openBridge();
  expect(await upsertHostTurnState({ agent: { id: " " } })).toBe(false);
});

test("released builds have no inspector", () => {
  expect(openBridge().devInspector).toBeNull();
});

test("of several questions only the first waits for an overlay that doesn't come", async () => {
  const { overlay } = openBridge();
  const isOverdue = vi.fn();
  void overlay?.whenReady?.().then(isOverdue);
  await vi.advanceTimersByTimeAsync(9_000);
  expect(isOverdue).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  void overlay?.whenReady?.().then(isOverdue);
  await vi.advanceTimersByTimeAsync(0);
  expect(isOverdue).toHaveBeenCalledTimes(2);
});

test("the overlay gets every message, also those that came before it, and leaves no question open", async () => {
  const { overlay } = openBridge();
  expect(overlay?.onConfirmResult).toBeUndefined();
  const early = { type: "toast", action: { label: "Undo", onClick: () => undefined } } as const;
  await overlay?.push?.(early);

  const frame = Object.assign(new EventTarget(), { parent: window }) as unknown as Window;
  const start = { platform: "linux", arch: "x64" } as PageStart;
  const isReady = vi.fn();
  void overlay?.whenReady?.().then(isReady);
  const inFrame = createBridge({ connection, start, window: frame, isDevelopment: false }).overlay;
  const [pushed, answered] = [vi.fn(), vi.fn()];
  inFrame?.subscribePush?.(pushed);
  expect(pushed).not.toHaveBeenCalled();
  expect(isReady).not.toHaveBeenCalled();
  await inFrame?.notifyReady?.();
  await vi.waitFor(() => expect(isReady).toHaveBeenCalled());
  expect(pushed).toHaveBeenCalledExactlyOnceWith(early);

  overlay?.onConfirmResult?.(answered);
  await overlay?.push?.({ type: "confirm", requestId: "1" });
  await overlay?.push?.({ type: "confirm", requestId: "2" });
  expect(pushed).toHaveBeenCalledTimes(3);
  await inFrame?.sendConfirmResult?.({ type: "confirm-result", requestId: "1", confirmed: true });

  frame.dispatchEvent(new Event("pagehide"));
  expect(answered.mock.calls.map(([{ requestId, confirmed }]) => [requestId, confirmed])).toEqual([
    ["1", true],
    ["2", false],
  ]);
  expect(overlay?.push).toBeUndefined();
});
