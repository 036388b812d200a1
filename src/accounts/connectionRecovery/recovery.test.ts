/*
 * Checks what recovery asks for and in which order, on a fake clock. Whatever would reach the
 * gateway, the messages or the device is replaced by something that adds a word to one shared
 * list, while the connection stores are the real ones and drive the code through their changes.
 * The reset actions are registered once for all tests; state, list and clock are set anew before
 * each.
 */
import { renderHook } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type ConnectionPhase, useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { setIMStatus } from "#src/realtime/imStatus.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useDeviceStore } from "../deviceStore.ts";
import { useOrganizationStore } from "../organizationStore.ts";
import { useSleepRecovery } from "../sleepRecovery.ts";
import { followGatewayRecovery } from "./afterGateway.ts";
import { onAttention } from "./attention.ts";
import { ensureGatewayMembership } from "./membership.ts";
import { followNetwork } from "./network.ts";
import { recoverStoresAfterGatewayReconnect } from "./stores.ts";
import { followVisibility } from "./visibility.ts";

/** What was asked for, in order. */
const calls = vi.hoisted(() => new Array<string>());
/**
 * Hoisted like the list, because the mock factories below run before the rest of this module.
 */
const gateway = vi.hoisted(() => ({
  organizationIds: new Array<string>(),
  getOrganizationIds: () => gateway.organizationIds,
  // The new length of the list is at least 1, so this always reports a successful reconnect;
  // whether the organisation is known depends on the ids alone.
  forceReconnect: async () => Boolean(calls.push("force")),
  close: () => void calls.push("close gateway"),
}));
const stores = { fail: false };

vi.mock("#src/realtime/gateway.ts", () => ({
  getGateway: () => gateway,
  reconnectGateway: () => void calls.push("gateway"),
}));
vi.mock("#src/realtime/imClient.ts", () => ({
  reconnectCentrifugo: async () => void calls.push("messages"),
  // Fails after it has been noted, so that the sleep test can show that the gateway is closed all
  // the same.
  disconnectCentrifugo() {
    calls.push("close messages");
    throw new Error("no connection");
  },
}));
vi.mock("../deviceHeartbeat.ts", () => ({
  startDeviceHeartbeat: () => void calls.push("heartbeat"),
  stopDeviceHeartbeat: () => void calls.push("no heartbeat"),
}));
registerResetAction(
  "chats",
  "reconnected",
  (organizationId) => void calls.push(`chats of ${organizationId}`),
);
// Throwing is how an action counts as failed, and only failed ones are handed to the next try.
registerResetAction("notes", "reconnected", () => {
  calls.push("notes");
  if (stores.fail) throw new Error("no answer");
});
registerResetAction("chats", "awake", () => void calls.push("chats awake"));
registerResetAction("notes", "awake", () => void calls.push("notes awake"));
onAttention(() => void calls.push("attention"));

/**
 * Sets the phases one by one, since the code under test compares each phase with the one before
 * it.
 */
const go = (...phases: ConnectionPhase[]) => {
  for (const phase of phases) useConnectionStateStore.setState({ phase });
};
let endings: (() => void)[];
const start = (follow: () => () => void) => endings.push(follow());

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["info", "debug", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  endings = [];
  calls.length = 0;
  stores.fail = false;
  // The defaults let a recovery run to its end: an organisation is selected, the gateway is ready,
  // so retries go on, and the messages are disconnected, so they get reconnected.
  fillAccountsPort({ organizationId: () => "o" });
  useOrganizationStore.setState({ loadOrganizations: vi.fn() });
  useConnectionStateStore.setState(useConnectionStateStore.getInitialState());
  useGatewayStatusStore.setState({ status: "ready" });
  setIMStatus({ status: "disconnected" });
});
afterEach(() => {
  // Ended while the clock is still fake, so that timers left over are cleared on the clock that
  // made them.
  for (const end of endings) end();
  vi.useRealTimers();
});

describe("once the gateway is back", () => {
  beforeEach(() => start(followGatewayRecovery));

  it.each([
    ["the first connection of a window recovers nothing", ["connecting", "connected"], []],
    [
      "an interruption brings the stores, then the messages",
      ["reconnecting", "connected"],
      ["chats of o", "notes", "messages"],
    ],
    [
      "so does a first connection that failed before",
      ["connecting", "disconnected", "reconnecting", "connected"],
      ["chats of o", "notes", "messages"],
    ],
  ] as [string, ConnectionPhase[], string[]][])("%s", async (_what, phases, expected) => {
    go(...phases);
    // Moving by nothing lets the pending promises finish, without reaching any of the retry
    // delays.
    await vi.advanceTimersByTimeAsync(0);
    expect(calls).toEqual(expected);
  });

  it("brings a window that began without a connection into its organisation", async () => {
    fillAccountsPort({ organizationId: () => null });
    go("connecting", "reconnecting", "connected");
    expect(useOrganizationStore.getState().loadOrganizations).toHaveBeenCalledOnce();
  });

  // With failing notes the tries come at 0, 2, 7 and 22 seconds, which makes four within 25. The
  // next interruption, at 25, succeeds and starts the minute. The one at 50 is therefore put off
  // until 85: nothing by 75, but done by 90.
  it("reloads once a minute at most, but at once again after a failure", async () => {
    const interrupt = async () => {
      go("reconnecting", "connected");
      await vi.advanceTimersByTimeAsync(25_000);
      return calls.splice(0).filter((call) => call === "notes").length;
    };
    stores.fail = true;
    expect(await interrupt()).toBe(4);
    stores.fail = false;
    expect(await interrupt()).toBe(1);
    expect(await interrupt()).toBe(0);
    await vi.advanceTimersByTimeAsync(15_000);
    expect(calls).toContain("notes");
  });
});

it("stops reloading when the gateway goes away in between", async () => {
  stores.fail = true;
  const recovery = recoverStoresAfterGatewayReconnect("o");
  // The first round has to be over and its wait of two seconds begun before the gateway goes away;
  // the status is looked at only after that wait.
  await vi.advanceTimersByTimeAsync(0);
  useGatewayStatusStore.setState({ status: "idle" });
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await recovery).toBe(false);
  expect(calls).toEqual(["chats of o", "notes"]);
});

describe("a network", () => {
  const report = (isOnline: boolean) => {
    // Dispatching the event doesn't change what the navigator says, and the code reads both.
    vi.spyOn(navigator, "onLine", "get").mockReturnValue(isOnline);
    window.dispatchEvent(new Event(isOnline ? "online" : "offline"));
  };
  beforeEach(() => {
    vi.spyOn(useDeviceStore.getState(), "registerDevice").mockImplementation(async () =>
      Boolean(calls.push("device")),
    );
    start(followNetwork);
  });

  // Two online events leave one timer, hence one reconnect. In the second case the timer still
  // fires, but finds the navigator offline.
  it.each([
    ["that stays connects once", [true, true], ["gateway", "device", "attention"]],
    ["that is gone again connects nothing", [true, false], []],
  ])("%s", async (_what, reports, expected) => {
    reports.forEach(report);
    // One millisecond short of the three seconds, to pin down the moment.
    await vi.advanceTimersByTimeAsync(2_999);
    expect(calls).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect(calls).toEqual(expected);
  });
});

describe("a window that is looked at again", () => {
  const look = () => document.dispatchEvent(new Event("visibilitychange"));
  beforeEach(() => start(followVisibility));

  // While the gateway is away it alone is asked for; once it is ready, the messages follow if they
  // are not yet connecting anew, and attention is announced.
  it.each([
    ["idle", "disconnected", ["gateway"]],
    ["ready", "connecting", ["messages", "attention"]],
    ["ready", "connected", ["attention"]],
  ] as const)("gateway %s, messages %s", (gatewayStatus, imStatus, expected) => {
    useGatewayStatusStore.setState({ status: gatewayStatus });
    setIMStatus({ status: imStatus });
    look();
    expect(calls).toEqual(expected);
  });

  it("first deals with the files that were chosen in the system's dialog", () => {
    const input = Object.assign(document.createElement("input"), { type: "file" });
    // Outside the document the click would not reach a listener there.
    document.body.append(input);
    input.click();
    look();
    expect(calls).toEqual([]);
    vi.advanceTimersByTime(1_000);
    expect(calls).toContain("attention");
    input.remove();
  });
});

describe("an organisation that the gateway doesn't know", () => {
  const isMarked = () => useConnectionStateStore.getState().organizationAccessRecoveryInFlight;

  // The ids never gain the organisation, so all three tries are used: at once, after 1 second and
  // after 4 more. The mark is set before the first await, so it can be seen without waiting.
  it("makes it connect anew, a few times, and the mark goes away again", async () => {
    gateway.organizationIds = ["other"];
    const check = ensureGatewayMembership("o");
    expect(isMarked()).toBe(true);
    await vi.runAllTimersAsync();
    await check;
    expect(calls).toEqual(["force", "force", "force"]);
    expect(isMarked()).toBe(false);

    // A known organisation and none at all both return early, so the count stays at three.
    gateway.organizationIds = ["o"];
    await ensureGatewayMembership("o");
    await ensureGatewayMembership(null);
    expect(calls).toHaveLength(3);
  });
});

it("closes everything for the machine's sleep, and opens it again afterwards", async () => {
  const system = { onSuspend: vi.fn(() => vi.fn()), onResume: vi.fn(() => vi.fn()) };
  window.Norvane = { system };
  const { unmount } = renderHook(useSleepRecovery);
  // Calls the handler that the hook passed to the system, as if the machine itself had reported;
  // the cast is needed because the mocks declare no parameters.
  const tell = (event: keyof typeof system) => (system[event].mock.calls[0] as unknown as [() => void])[0]();
  tell("onSuspend");
  expect(calls.splice(0)).toEqual(["no heartbeat", "close messages", "close gateway"]);

  useDeviceStore.setState({ registered: true });
  tell("onResume");
  await vi.advanceTimersByTimeAsync(5_000);
  expect(calls.splice(0)).toEqual(["gateway", "messages", "chats awake", "notes awake", "heartbeat"]);
  // The second wake is cut short by unmounting, so its heartbeat, due after five seconds, must not
  // come. The list was emptied before, so the first one can't be mistaken for it.
  tell("onResume");
  unmount();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(calls).not.toContain("heartbeat");
  delete window.Norvane;
});
