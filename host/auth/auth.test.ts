/*
 * Checks the sign-in state of the host as several windows see it, and what of it lies on disk.
 * Auth and credentials run over a temporary folder, while a refresh is a promise that the test
 * settles by hand with `answer`, so a test can act while one is under way. Calling `twoWindows`
 * again makes a second host on the same file, which plays a restart: it knows only what was saved.
 * The last test takes `createRefreshSession` alone and sorts the backend's answers into passing
 * and final ones.
 */
import { existsSync, mkdirSync, mkdtempSync, rmdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";
import { createAuth } from "./auth.ts";
import { createCredentials, type Credentials } from "./credentials.ts";
import { createRefreshSession } from "./refresh.ts";

let folder: string;
/**
 * A function, because `folder` changes with each test.
 */
const file = () => join(folder, "host", "credentials.json");
const page = (): Page => ({ signal: new AbortController().signal, unsentBytes: 0 });
/**
 * The id is the same for each name, so a new nickname is still the same account. Tests that need
 * somebody else use `u2`.
 */
const user = (name: string) => ({ id: "u1", nickname: name });

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "norvane-auth-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Two windows of one account; `answer` lets the test end a refresh when it wants. */
function twoWindows() {
  const emit = vi.fn();
  // The refreshes that still wait for an answer, oldest first. `answer` takes one out, so a length
  // of 1 later on means a new refresh.
  const refreshes: ((renewed: Credentials) => void)[] = [];
  const refreshSession = () => new Promise<Credentials>((resolve) => refreshes.push(resolve));
  const auth = createAuth(createCredentials(file()), refreshSession, { emit } as unknown as ConnectedPages);
  return {
    one: auth.operationsFor(page()),
    other: auth.operationsFor(page()),
    // The second argument of each `emit` is the change; only its kind is kept, in order.
    changes: () => emit.mock.calls.map(([, change]) => change.kind),
    refreshes,
    answer: (renewed: Credentials) => refreshes.shift()?.(renewed),
  };
}

/**
 * A refresh brings no profile here, so the stored one has to stay.
 */
const renewed = { accessToken: "a2", refreshToken: "r2", user: null };

test("two windows that need a new token at once spend the refresh token once", async () => {
  const { one, other, refreshes, answer, changes } = twoWindows();
  await one.save("a1", "r1", user("Ada"));

  const both = Promise.all([one.refreshAccessToken(), other.refreshAccessToken()]);
  // `answer` does nothing while the list is empty, so the test waits until the refresh has got
  // this far.
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
  answer(renewed);

  expect(await both).toEqual([{ accessToken: "a2" }, { accessToken: "a2" }]);
  expect(await other.load()).toEqual({ accessToken: "a2", refreshToken: "r2", user: user("Ada") });
  // A single `refreshed` for two requests shows that they shared one refresh.
  expect(changes()).toEqual(["signed-in", "refreshed"]);
});

test("a new token lasts, though this computer's clock is hours away from the server's", async () => {
  const { one, refreshes, answer } = twoWindows();
  // Issued 7,200 seconds ago and good for 1,800, the token ran out 5,400 seconds ago by this
  // clock.
  const issued = Math.floor(Date.now() / 1000) - 7_200;
  const accessToken = `h.${btoa(JSON.stringify({ iat: issued, exp: issued + 1800 }))}.s`;
  await one.save(accessToken, "r1", user("Ada"));
  expect(await one.isTokenExpiringSoon(5)).toEqual({ success: true, isExpiring: true });

  const refresh = one.refreshAccessToken();
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
  answer({ ...renewed, accessToken });
  await refresh;
  // The same token counts as fresh when a refresh has just brought it, so its time can't be judged
  // by `exp` against this clock alone.
  expect(await one.isTokenExpiringSoon(5)).toEqual({ success: true, isExpiring: false });
});

test("a window whose token was renewed by another gets the new one, until that has run out too", async () => {
  const { one, other, refreshes, answer } = twoWindows();
  const lasting = (seconds: number) =>
    `h.${btoa(JSON.stringify({ exp: Math.floor(Date.now() / 1000) + seconds }))}.s`;
  await one.save("a1", "r1", user("Ada"));
  // The argument is the token that the window holds, which tells the host whether it has been
  // replaced since.
  const refresh = one.refreshAccessToken("a1");
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
  answer({ ...renewed, accessToken: lasting(1800) });
  // `a1` has been replaced already, so the other window gets the present token and no second
  // refresh starts.
  expect(await other.refreshAccessToken("a1")).toEqual(await refresh);

  // This token ran out a second ago, so handing it to the other window would be no use.
  await one.save(lasting(-1), "r3", user("Ada"));
  // Not awaited, since nobody answers this refresh; the test only checks that it starts.
  void other.refreshAccessToken("a1");
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
});

test("nothing brings a signed-out account back", async () => {
  const { one, other, refreshes, answer } = twoWindows();
  await one.save("a1", "r1", user("Ada"));

  const refresh = other.refreshAccessToken();
  // Attached before the refresh can fail, so that its rejection doesn't go unhandled.
  const refused = expect(refresh).rejects.toMatchObject({ detail: { isTransient: true } });
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
  await one.clear();
  // The answer comes after the sign-out and must not bring the session back. The refresh ends as a
  // passing error.
  answer(renewed);
  await refused;

  // A window that still holds the old tokens can't sign the account in again by saving a profile.
  expect(await other.save("a1", "r1", user("Ada, renamed"))).toMatchObject({ success: false });
  expect(await one.load()).toBeNull();
  // With no session left there is nothing to try again, so this error is final.
  await expect(one.refreshAccessToken()).rejects.toMatchObject({ detail: { isTransient: false } });
});

test("a window that hears late of a session's end leaves the next one alone", async () => {
  const { one, other } = twoWindows();
  await one.save("a1", "r1", user("Ada"));
  await one.clear("a1");
  await one.save("b1", "s1", user("Ada"));
  // `a1` belongs to the session that has ended, so this must not touch `b1`. Naming the present
  // token, as below, does end the session.
  await other.clear("a1");
  expect(await one.load()).toMatchObject({ accessToken: "b1" });
  await other.clear("b1");
  expect(await one.load()).toBeNull();
});

test("a window that saves a new profile with its old tokens keeps the new ones", async () => {
  const { one, other, refreshes, answer } = twoWindows();
  await one.save("a1", "r1", user("Ada"));
  const refresh = other.refreshAccessToken();
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
  answer(renewed);
  await refresh;

  // The window still has `a1` and `r1`, which the refresh has replaced. Of this save only the
  // profile may count; storing the old pair would lose the renewed one.
  await one.save("a1", "r1", user("Ada, renamed"));
  expect(await one.load()).toEqual({ accessToken: "a2", refreshToken: "r2", user: user("Ada, renamed") });
});

test("a window that saves its profile after somebody else has signed in leaves their session alone", async () => {
  const { one, other } = twoWindows();
  await one.save("a1", "r1", user("Ada"));
  const bob = { id: "u2", nickname: "Bob" };
  await other.save("b1", "s1", bob);
  // The profile is from `u1` while `u2` is signed in, so the save is refused as a whole.
  expect(await one.save("a1", "r1", user("Ada, renamed"))).toMatchObject({ success: false });
  expect(await one.load()).toEqual({ accessToken: "b1", refreshToken: "s1", user: bob });
});

test("a sign-in that could not be saved changes nothing, and can be saved later", async () => {
  const { one } = twoWindows();
  await one.save("a1", "r1", user("Ada"));
  rmSync(file());
  mkdirSync(file()); // nothing can be written there now
  expect(await one.save("b1", "s1", { id: "u2" })).toMatchObject({ success: false });
  // The failed save must not stay in memory either, or the windows would see an account that the
  // disk doesn't have.
  expect(await one.load()).toMatchObject({ accessToken: "a1" });

  rmdirSync(file());
  expect(await one.save("b1", "s1", { id: "u2" })).toEqual({ success: true });
  expect(await one.load()).toEqual({ accessToken: "b1", refreshToken: "s1", user: { id: "u2" } });
});

test("a session that was renewed while the disk was full is saved as soon as there is room", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { one, refreshes, answer } = twoWindows();
  await one.save("a1", "r1", user("Ada"));
  rmSync(file());
  mkdirSync(file());
  // Only `setTimeout` is faked, so promises and `setImmediate` go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const refresh = one.refreshAccessToken();
  // Waits by turns of the event loop, because `vi.waitFor` would move the faked clock on.
  while (refreshes.length === 0) await new Promise(setImmediate);
  answer(renewed);
  // The refresh succeeds though its session can't be written; the window isn't held up by the
  // disk.
  await refresh;

  rmdirSync(file());
  // Lets the delayed second try run, now that the path is free again.
  vi.advanceTimersByTime(5_000);
  vi.useRealTimers();
  // Asks a new host each time, which can know `r2` only from the disk.
  await vi.waitFor(async () => expect(await twoWindows().one.get()).toMatchObject({ refreshToken: "r2" }));
});

test("tokens lie on disk for their user alone and outlast the host", async () => {
  await twoWindows().one.save("a1", "r1", user("Ada"));
  // The mask drops the bits for the file type and leaves the permissions: read and write for the
  // owner, nothing for others.
  expect(statSync(file()).mode & 0o777).toBe(0o600);
  expect(await twoWindows().one.get()).toEqual({ refreshToken: "r1", userInfo: user("Ada") });
});

test("a session that isn't to be remembered never lies on disk, and comes back from its window after a crash", async () => {
  const { one, refreshes, answer } = twoWindows();
  await one.save("a1", "r1", user("Ada"), { remember: false });
  // A later save without the option keeps the earlier choice, and so does the refresh after it.
  await one.save("a1", "r1", user("Ada, renamed"));
  const refresh = one.refreshAccessToken();
  await vi.waitFor(() => expect(refreshes).toHaveLength(1));
  answer(renewed);
  await refresh;
  expect(existsSync(file())).toBe(false);

  const afterCrash = twoWindows();
  expect(await afterCrash.one.load()).toBeNull();
  // After a crash both windows offer the session that they still hold, at the same time, and it
  // must come back once and whole.
  await Promise.all(
    [afterCrash.one, afterCrash.other].map((window) => window.giveBack("a2", "r2", user("Ada"))),
  );
  expect(await afterCrash.other.load()).toEqual({ accessToken: "a2", refreshToken: "r2", user: user("Ada") });
  // A session that was given back isn't written to disk either.
  expect(existsSync(file())).toBe(false);

  await one.clear();
  // This save leaves the option out after a sign-out, so the session is written and the next host
  // starts with it.
  await one.save("b1", "s1", user("Bob"));
  const other = twoWindows().other;
  // A session is there already, so one from an earlier time can't push it aside.
  expect(await other.giveBack("a2", "r2", user("Ada"))).toEqual({ success: false });
  expect(await other.load()).toMatchObject({ accessToken: "b1" });
});

// Each row has the status, the body, the expected code and whether trying again may help. A 401 is
// final only with the backend's own code; the same status with some other page passes. A 200
// without tokens counts as a passing error, not as a session.
test.each([
  [401, { success: false, code: "SESSION_REVOKED" }, "SESSION_REVOKED", false],
  [400, { success: false }, "HTTP_400", false],
  [401, "a proxy's page", "HTTP_401", true],
  [429, { success: false, code: "SLOW_DOWN" }, "RATE_LIMITED", true],
  [503, { success: false }, "HTTP_503", true],
  [200, { success: true, data: {} }, "HTTP_200", true],
])("an answer %i %j to a refresh counts as %s, passing: %s", async (status, body, errorCode, isTransient) => {
  const answer = { status, statusText: "", headers: { "content-type": "application/json" } };
  const send = async () => ({ ...answer, body: new Response(JSON.stringify(body)) as never });
  const refresh = createRefreshSession(send, "http://backend/api", () => ({}));
  await expect(refresh("r1")).rejects.toMatchObject({ detail: { errorCode, isTransient } });
});
