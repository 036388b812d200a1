/*
 * Drives a whole `CollabProvider` without a server that answers, and judges it by its published
 * state, its document and whether it has a connection. Messages go straight into
 * `handleStatelessMessage`, refusals into `beginAuthRecovery`, and time passes only as a test
 * advances it. Rebuilds for a refused token wait in a microtask, so those tests must await once
 * before they look. `providerGeneration` shows how many connections replaced the first.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { CollabProvider } from "./provider.ts";
import type { CollabProviderOptions } from "./state.ts";
import { optionsOf, withSilentServer } from "./testing.ts";

withSilentServer();
const providers = new Array<CollabProvider>();
// `splice(0)` empties the list as it hands the providers over, so none is ended again after a
// later test. Disconnecting also clears their timers, which could otherwise fire there.
afterEach(() => providers.splice(0).forEach((provider) => provider.disconnect()));

function open(options: Partial<CollabProviderOptions> = {}) {
  const provider = new CollabProvider({ ...optionsOf("notes"), ...options });
  providers.push(provider);
  provider.connect();
  const say = (message: object) => provider.handleStatelessMessage(JSON.stringify(message));
  // The code is the same for every reason, because `obeyForceClose` goes by the reason and the
  // delay alone. The message repeats the reason and ends up as `lastError`.
  const close = (reason: string, extra: object = {}) =>
    say({ type: "force_close", reason, code: 4005, message: reason, timestamp: "", ...extra });
  return {
    provider,
    // State and text are functions because the provider replaces its state object with each
    // change, and its document on a fresh start.
    state: () => provider.getState(),
    text: () => provider.getYDoc().getText("body"),
    say,
    close,
  };
}

it("needs an address and a token, and connects as soon as the token comes", () => {
  expect(open({ serverUrl: " " }).state()).toMatchObject({
    status: "disconnected",
    connectionStatus: "failed",
    lastError: "missing_collab_server_url",
  });
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  // "nowhere" is not blank and passes the first check, but `new URL` throws on it while the link
  // is built. `attachProvider` catches that and logs it, hence the silenced console.
  expect(open({ serverUrl: "nowhere" }).state().lastError).toMatch(/^collab_provider_init_failed:/);
  const { provider, state } = open({ token: " " });
  expect(state().lastError).toBe("missing_collab_token");
  // Without a link, and with the missing token as last error, `updateToken` connects at once
  // instead of waiting for a microtask.
  provider.updateToken("at last");
  expect(state()).toMatchObject({ status: "connecting", connectionStatus: "connecting" });
});

describe("a connection that hangs", () => {
  it("is built anew and reported each time", () => {
    const counts = new Array<number>();
    window.addEventListener("norvane:collab-stuck-connecting", (event) =>
      counts.push((event as CustomEvent<{ watchdogTriggerCount: number }>).detail.watchdogTriggerCount),
    );
    const { state, provider } = open();
    vi.advanceTimersByTime(31_000);
    expect(counts).toEqual([1, 2]);
    // Each rebuilt link starts its own watchdog, so the second report comes from the second link.
    // A rebuild by the watchdog keeps the stuck status; only the manual one below turns it into
    // reconnecting.
    expect(state()).toMatchObject({ connectionStatus: "stuck-connecting", providerGeneration: 2 });
    expect(provider.recoverConnection("manual")).toBe(true);
    expect(state().connectionStatus).toBe("reconnecting");
  });

  it("is left alone where another attempt is no use", () => {
    const restarting = open();
    restarting.say({ type: "server_shutdown" });
    expect(restarting.provider.recoverConnection("manual")).toBe(false);
    // The shutdown flag blocks even a manual attempt until its own timer takes it back, which
    // happens within these ten seconds.
    vi.advanceTimersByTime(10_000);
    expect(restarting.provider.recoverConnection("manual")).toBe(true);

    // A missing token is an error that no retry mends, so every reason but "manual" is turned
    // away. A forced close, below, turns away that one as well.
    const refused = open({ token: "" });
    expect(refused.provider.recoverConnection("watchdog")).toBe(false);
    const closed = open();
    closed.close("permission_changed");
    expect(closed.provider.recoverConnection("manual")).toBe(false);
  });
});

describe("a refused token", () => {
  it("is tried once more, and after that only a renewed one", async () => {
    const onTokenRefreshRequired = vi.fn();
    const { provider, state } = open({ onTokenRefreshRequired });
    provider.beginAuthRecovery("expired");
    // Joins the rebuild that is already queued, so the generation rises to 1 and not to 2.
    provider.scheduleAuthRebuild();
    await Promise.resolve();
    expect(state()).toMatchObject({ status: "connecting", providerGeneration: 1 });

    provider.beginAuthRecovery("expired");
    // The same token again: its one rebuild is used up, so it counts as spent and nothing is
    // queued. The second refusal didn't ask the owner for a token either, which is why the
    // callback ran once.
    provider.updateToken("first");
    await Promise.resolve();
    expect(state()).toMatchObject({
      status: "disconnected",
      lastError: "auth_failed",
      providerGeneration: 1,
    });
    expect(onTokenRefreshRequired).toHaveBeenCalledOnce();

    provider.updateToken("renewed");
    await Promise.resolve();
    expect(state()).toMatchObject({ status: "connecting", providerGeneration: 2 });
  });

  it("that is replaced while it is being refused gives way to the new one", async () => {
    const { provider, state } = open();
    provider.beginAuthRecovery("expired");
    await Promise.resolve();
    // Records the old token as the one presented. The refusal below is then charged to it, and the
    // renewed token doesn't count as spent.
    await provider.getProvider()!.getToken(); // which signs the new connection in
    provider.updateToken("renewed");
    provider.beginAuthRecovery("expired");
    await Promise.resolve();
    // The new token and the second refusal share one queued rebuild, so the generation goes from 1
    // to 2, not 3.
    expect(state()).toMatchObject({ status: "connecting", providerGeneration: 2 });
  });
});

describe("a document that the server closes", () => {
  it("stays closed until it is reloaded, and keeps its edits", () => {
    const { provider, state, text, close } = open();
    text().insert(0, "mine");
    close("permission_changed");
    provider.reconnect();
    provider.beginAuthRecovery("late");
    expect(state()).toMatchObject({ status: "force-closed", lastError: "permission_changed" });
    expect(provider.hasUnsyncedEdits()).toBe(true);

    // The edit is in no local copy yet, so `reload` keeps the same document and only builds a new
    // connection for it.
    provider.reload();
    expect(state()).toMatchObject({ status: "connecting", forceCloseMessage: undefined });
    expect(text().toString()).toBe("mine");
  });

  it("is opened afresh when it was restored, without what the page still held", async () => {
    const { provider, state, text, close } = open();
    text().insert(0, "the past");
    close("document_restored", { reconnect_delay_ms: 500 });
    expect(provider.getProvider()).toBeUndefined();
    // The async variant is needed because `forceReconnect` awaits the deletion of the local copy
    // before it connects.
    await vi.advanceTimersByTimeAsync(500);
    expect(provider.getProvider()).toBeDefined();
    expect(state().status).toBe("connecting");
    expect(text().toString()).toBe("");
  });

  it("stays closed when its window closed before the fresh start", async () => {
    const { provider, close } = open();
    close("document_restored", { reconnect_delay_ms: 500 });
    // Disconnecting clears the delayed reload; otherwise it would open the document again after
    // 500 ms.
    provider.disconnect();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(provider.getProvider()).toBeUndefined();
  });
});

it("says nothing more of a document that it drops, also while others are in it", async () => {
  const { provider, state } = open();
  const states = [{ clientId: 7, user: { id: "ben", name: "Ben", color: "#888" } }];
  const link = provider.getProvider() as unknown as { emit(event: string, data: object): void };
  // Somebody has to be there: taking down the link empties the list of peers, and only a changed
  // list publishes a state. If that came before the new document was in place, listeners would
  // hear of the old one once more.
  link.emit("awarenessChange", { states });
  expect(state().peers).toHaveLength(1);
  const before = provider.getYDoc();
  const told = new Set<unknown>();
  provider.subscribe(({ ydoc }) => told.add(ydoc));
  await provider.forceReconnect();
  expect(told).toEqual(new Set([provider.getYDoc()]));
  expect(provider.getYDoc()).not.toBe(before);
});

it("hands on what concerns the editors, whatever their listeners do", () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { provider, say, state } = open();
  const heard = new Array<string>();
  // Comes first on purpose: its error is caught and logged, and the next listener of the same type
  // still hears the message.
  provider.onStatelessEvent("table.comment.changed", () => {
    throw new Error("broken");
  });
  provider.onStatelessEvent("table.comment.changed", () => heard.push("comment"));
  const stop = provider.onAnyStatelessEvent(({ type }) => heard.push(String(type)));
  for (const type of ["table.comment.changed", "permission_downgrade", "server_shutdown", "store_failed"])
    say({ type });
  provider.handleStatelessMessage("no JSON");
  provider.handleStatelessMessage("null");
  stop();
  say({ type: "table.comment.changed" });
  // Listeners of one type hear before those of all. The shutdown is missing because its handler
  // returns before the message is passed on, and after `stop` only the typed listener is left.
  expect(heard).toEqual([
    "comment",
    "table.comment.changed",
    "permission_downgrade",
    "store_failed",
    "comment",
  ]);
  expect(state()).toMatchObject({ readOnly: true, storeFailed: true, serverShutdown: true });
});
