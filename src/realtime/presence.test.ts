/*
 * A fake gateway collects the presence messages while fake timers move the clock by hand. `start`
 * connects a client if asked to and starts the heartbeat, and `told` lists the session ids that
 * reached the server, with null for nobody looking. Tests change `sessionId` first and call
 * `switchSession` after it, since the heartbeat reads the id through a function.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { FakeGateway } from "./gateway/fakeGateway.ts";
import { startPresence } from "./gateway/presenceHeartbeat.ts";

let server: FakeGateway;
let sessionId: string | null;
let switchSession: () => void;
let stop: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["debug", "info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  server = new FakeGateway();
  sessionId = "s1";
});
afterEach(() => {
  // Also runs after a test that has stopped it itself, so a second call must do no harm.
  stop();
  vi.useRealTimers();
});

/**
 * With 0 it still lets waiting promises and timers that are due run.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const told = () => server.all("presence.update").map(({ payload }) => payload["session_id"]);

async function start({ connected = true } = {}) {
  const client = server.connectClient();
  if (connected) await client.connect();
  stop = startPresence({
    gateway: () => client,
    currentSessionId: () => sessionId,
    onSessionChange(listener) {
      switchSession = listener;
      return () => undefined;
    },
  });
  await pass();
  return client;
}

it("tells which session is in view, again from time to time, and when nobody looks", async () => {
  await start();
  await pass(30_000);
  vi.mocked(document.hasFocus).mockReturnValue(false);
  window.dispatchEvent(new Event("blur"));
  // Two more minutes add a single null: without a viewer nothing is repeated.
  await pass(120_000);
  expect(told()).toEqual(["s1", "s1", null]);
});

it("sends only the last of several quick switches", async () => {
  await start();
  // The loop assigns the shared variable itself, so each call finds the new id already in place.
  for (sessionId of ["s2", "s3"]) switchSession();
  await pass();
  expect(told()).toEqual(["s1", "s3"]);
});

it("waits for the gateway, and repeats itself after every interruption", async () => {
  const client = await start({ connected: false });
  expect(told()).toEqual([]);
  await client.connect();
  await pass(2_000);
  expect(told()).toEqual(["s1"]);
  server.socket.drop();
  await pass(1_000);
  expect(told()).toEqual(["s1", "s1"]);
});

it("takes its leave once, and is silent from then on", async () => {
  await start();
  // Leaving the page sends the null; neither the focus nor `stop` may add anything after it.
  window.dispatchEvent(new Event("pagehide"));
  window.dispatchEvent(new Event("focus"));
  stop();
  await pass(60_000);
  expect(told()).toEqual(["s1", null]);
});
