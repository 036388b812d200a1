/*
 * Runs the sign-in store and the start of accounts against a host and a server that exist only in
 * memory. The host keeps its credentials in `stored`, the server replies from `answers`, and
 * `sent` records every request with its token. Each call of `openWindow` loads the modules again
 * while `stored` and localStorage stay, so a second call plays the next start. Tests shape a case
 * by replacing an answer or a mock before the step that uses it, and `tellWindow` plays the host's
 * messages about other windows.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AUTH } from "#protocol/api/auth.ts";
import type { AuthChange } from "#protocol/host/auth.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";

const person = (id: string, more = {}) => ({
  id,
  nickname: id,
  username: id,
  avatar: "",
  revision: 1,
  ...more,
});
/**
 * The same account in the server's shape; `credentials` below has the host's. Tokens carry the id,
 * so an expectation such as "ann-access" shows whose session was used.
 */
const login = (id: string) => ({
  access_token: `${id}-access`,
  refresh_token: `${id}-refresh`,
  user: person(id),
});
const credentials = (id: string) => ({
  accessToken: `${id}-access`,
  refreshToken: `${id}-refresh`,
  user: person(id),
});
const form = { username: "ann", password: "secret", remember_me: true };

/** A host and a server, both just good enough to sign in. */
let stored: ReturnType<typeof credentials> | null;
/**
 * Functions, so that a reply can be changed during a test, stay pending as a promise, or throw.
 */
let answers: Record<string, () => unknown>;
let tellWindow: (change: AuthChange) => void;
const sent: { path: string; token: string | undefined }[] = [];
const auth = {
  save: vi.fn(async (accessToken: string, refreshToken: string, user: unknown) => {
    stored = { accessToken, refreshToken, user: user as ReturnType<typeof person> };
    return { success: true } as { success: boolean; redirected?: boolean };
  }),
  load: async () => stored,
  get: async () => ({ refreshToken: stored?.refreshToken ?? "", userInfo: stored?.user ?? null }),
  getAccessToken: async () => ({ success: Boolean(stored), token: stored?.accessToken ?? null }),
  isTokenExpiringSoon: vi.fn(async () => ({ success: true, isExpiring: false })),
  refreshAccessToken: vi.fn(async () => ({ accessToken: "" })),
  clear: vi.fn(async () => {
    stored = null;
    return { success: true };
  }),
  // Only the latest listener is kept: with several windows open, a message reaches the one that
  // subscribed last.
  onChanged(listener: (change: AuthChange) => void) {
    tellWindow = listener;
    return () => undefined;
  },
};

/** What a window has planned would otherwise happen in the next test. */
const endings: (() => Promise<void>)[] = [];

/** A window as it starts: every module anew, and the storage as the last one left it. */
async function openWindow() {
  // The imports must follow this and come from the same fresh set of modules; otherwise the reset
  // action would be registered with another registry than the one the store runs.
  vi.resetModules();
  const { useAuthStore } = await import("./authStore.ts");
  const { startAccounts } = await import("./startAccounts.ts");
  const { registerResetAction, runAllResetActions } = await import("#src/services/resets.ts");
  const { apiService } = await import("#src/services/api.ts");
  endings.push(async () => {
    apiService.clearAuth();
    await runAllResetActions("logout");
  });
  const reset = vi.fn();
  registerResetAction("test", "reset", reset);
  return { reset, registerResetAction, start: startAccounts, state: () => useAuthStore.getState() };
}

beforeEach(() => {
  // Comes before the console is silenced, as it would undo that too. It also drops one-time
  // replies that an earlier test left unused, and gives each mock its first implementation back.
  vi.resetAllMocks();
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  stored = credentials("ann");
  sent.length = 0;
  answers = {
    [AUTH.PROFILE]: () => person("ann"),
    [AUTH.LOGIN]: () => login("ann"),
    [AUTH.LOGOUT]: () => ({}),
  };
  window.Norvane = {
    auth,
    async apiRequest({ url, headers }: ApiProxyRequest) {
      // A path without an answer is recorded by its whole URL and gets a 404.
      const path = Object.keys(answers).find((known) => url.endsWith(known));
      // Recorded before the answer is awaited, so a test can see a request that is still open.
      sent.push({ path: path ?? url, token: headers["Authorization"]?.replace("Bearer ", "") });
      const data = path && (await answers[path]!());
      // An answer with a `code` stands for a refusal and is sent as status 400; anything else
      // counts as data.
      const isRefusal = typeof data === "object" && data !== null && "code" in data;
      if (isRefusal) return { status: 400, headers: {}, data: { success: false, ...data } };
      return { status: data ? 200 : 404, headers: {}, data: { success: Boolean(data), data } };
    },
  };
});
afterEach(async () => {
  // A test that fails while the clock is faked would otherwise hand that clock to the endings and
  // to the next test.
  vi.useRealTimers();
  await Promise.all(endings.splice(0).map((end) => end()));
  delete window.Norvane;
});

test("signing out ends the session on the server with its own token, and leaves nothing behind", async () => {
  const { state, start, reset } = await openWindow();
  await start();
  expect(state()).toMatchObject({ authPhase: "authenticated", user: { id: "ann" } });

  // the other windows hear of it from the host first, and take the server's goodbye for nobody else's doing
  auth.clear.mockImplementationOnce(async () => {
    expect(sent.map(({ path }) => path)).not.toContain(AUTH.LOGOUT);
    return { success: true };
  });
  const signingOut = state().logout();
  // A second sign-out while the first is running joins in without effect: one request, one
  // clearing, one reset, and the first reason stays.
  await state().logout("token_expired");
  await signingOut;
  expect(state()).toMatchObject({
    authPhase: "unauthenticated",
    user: null,
    accessToken: null,
    logoutReason: "manual",
  });
  // The store has dropped the token by now, yet the request still carries it.
  expect(sent.filter(({ path }) => path === AUTH.LOGOUT)).toEqual([
    { path: AUTH.LOGOUT, token: "ann-access" },
  ]);
  expect(auth.clear).toHaveBeenCalledOnce();
  expect(reset.mock.calls).toEqual([["logout"]]);
  expect(localStorage.getItem(PERSIST_KEYS.signedOut)).toBeNull();
});

test.each([
  ["manual", "logout"],
  ["ws_auth_failed", "token_refresh_failed"],
  ["session_revoked", "session_revoked"],
] as const)("a session that ends by %s is told to the rooms as %s", async (reason, told) => {
  const { state, start, reset } = await openWindow();
  await start();
  await state().logout(reason);
  expect(reset.mock.calls).toEqual([[told]]);
  // The host gets the reason as it was given; only the reset actions get the translated one.
  expect(auth.clear).toHaveBeenCalledExactlyOnceWith("ann-access", reason);
});

test("the next user waits until the last one's data is gone", async () => {
  const { state, start, registerResetAction } = await openWindow();
  await start();
  const cleaned = Promise.withResolvers<void>();
  registerResetAction("slow", "reset", () => cleaned.promise);
  const signingOut = state().logout();
  answers[AUTH.LOGIN] = () => login("bob");
  const signingIn = state().login({ ...form, username: "bob" });
  // The new sign-in may ask the server at once, but its user must not appear while the slow reset
  // is still open.
  await vi.waitFor(() => {
    expect(sent.map(({ path }) => path)).toContain(AUTH.LOGIN);
    expect(state().user).toBeNull();
  });
  cleaned.resolve();
  await Promise.all([signingOut, signingIn]);
  expect(state()).toMatchObject({ authPhase: "authenticated", user: { id: "bob" }, logoutReason: null });
});

test("credentials that could not be deleted sign nobody in at the next start", async () => {
  const first = await openWindow();
  await first.start();
  // Fails at every call, not just once, so trying again during the sign-out doesn't help either.
  auth.clear.mockRejectedValue(new Error("disk is full"));
  await first.state().logout();
  expect(first.state().authPhase).toBe("unauthenticated");
  expect(stored).not.toBeNull();

  // Brings back the implementation that empties `stored`, so the second start can finish what the
  // first window could not.
  auth.clear.mockReset();
  const second = await openWindow();
  await second.start();
  expect(second.state().authPhase).toBe("unauthenticated");
  expect(second.reset).toHaveBeenCalledOnce();
  expect(stored).toBeNull();

  // A new sign-in must also lift what kept the second start signed out, or the third would throw
  // away good credentials.
  await second.state().login(form);
  const third = await openWindow();
  await third.start();
  expect(third.state().authPhase).toBe("authenticated");
});

test("a sign-out that ends late leaves the credentials of whoever has signed in since, in another window", async () => {
  const { start, state } = await openWindow();
  await start();
  // Only the first call fails. Another one would run the usual implementation and delete whatever
  // is stored by then, which is what the last expectation would notice.
  auth.clear.mockResolvedValueOnce({ success: false });
  const signingOut = state().logout();
  await vi.waitFor(() => expect(auth.clear).toHaveBeenCalled());
  // Together with the new credentials, this plays a sign-in in another window between the failed
  // clearing and whatever follows it.
  localStorage.removeItem(PERSIST_KEYS.signedOut);
  stored = credentials("bob");
  await signingOut;
  expect(stored).toMatchObject({ accessToken: "bob-access" });
});

/**
 * The server's refusal ends the session; the failure below, which is transient, leaves the old
 * token in use.
 */
const refused = {
  code: "SESSION_REVOKED",
  message: "no",
  detail: { errorCode: "SESSION_REVOKED", isTransient: false },
};
const unreachable = {
  code: "NETWORK_ERROR",
  message: "no",
  detail: { errorCode: "NETWORK_ERROR", isTransient: true },
};

test.each([
  ["was renewed", null, { authPhase: "authenticated", accessToken: "new" }],
  ["could not be renewed now", unreachable, { authPhase: "authenticated", accessToken: "ann-access" }],
  ["was refused", refused, { authPhase: "unauthenticated", logoutReason: "token_expired", user: null }],
])("a start with an old token that %s", async (_case, failure, expected) => {
  auth.isTokenExpiringSoon.mockResolvedValue({ success: true, isExpiring: true });
  auth.refreshAccessToken.mockImplementation(async () => {
    if (failure) throw failure;
    stored = { ...stored!, accessToken: "new" };
    // Once renewed, the token no longer counts as expiring, so a later check finds nothing to do.
    auth.isTokenExpiringSoon.mockResolvedValue({ success: true, isExpiring: false });
    return { accessToken: "new" };
  });
  // No module that owns this entry is loaded here, so no reset action of its own could remove it.
  // It must still go when the session is refused, and stay otherwise.
  localStorage.setItem(PERSIST_KEYS.chat, "of a room that has not loaded");
  const { state, start, reset } = await openWindow();
  await start();
  expect(state()).toMatchObject(expected);
  expect(localStorage.getItem(PERSIST_KEYS.chat) === null).toBe(failure === refused);
  expect(reset.mock.calls).toEqual(failure === refused ? [["token_refresh_failed"]] : []);
});

test("a server that doesn't answer lets the window start, and may still end the session later", async () => {
  const renewal = Promise.withResolvers<{ accessToken: string }>();
  auth.isTokenExpiringSoon.mockResolvedValueOnce({ success: true, isExpiring: true });
  auth.refreshAccessToken.mockReturnValue(renewal.promise);
  const { state, start } = await openWindow();
  vi.useFakeTimers();
  const starting = start();
  // The start waits two seconds at most for the renewal. With a longer limit the next line would
  // hang, as nothing moves the faked clock on.
  await vi.advanceTimersByTimeAsync(2_000);
  await starting;
  vi.useRealTimers();
  expect(state()).toMatchObject({ authPhase: "authenticated", accessToken: "ann-access" });
  // Refused after the start, the session ends as "session_revoked"; refused during it, as
  // "token_expired" in the table above.
  renewal.reject(refused);
  await vi.waitFor(() => expect(state()).toMatchObject({ logoutReason: "session_revoked", user: null }));
});

test("a profile that arrives after the sign-out is dropped", async () => {
  const profile = Promise.withResolvers<unknown>();
  answers[AUTH.PROFILE] = () => profile.promise;
  const { state, start } = await openWindow();
  // Finishes although the profile is still pending, so the start doesn't wait for it.
  await start();
  await state().logout();
  profile.resolve(person("ann", { nickname: "late" }));
  // Lets the handlers of the late profile run first; without this turn the expectations would pass
  // before anything could go wrong.
  await new Promise((resolve) => setTimeout(resolve));
  expect(state().user).toBeNull();
  expect(stored).toBeNull();
});

test("all windows share the session that one of them begins, renews or ends", async () => {
  stored = null;
  const { state, start, reset } = await openWindow();
  await start();
  // A renewal begins no session in a window that is signed out; only "signed-in" does.
  tellWindow({ kind: "refreshed", ...credentials("ann") });
  expect(state().authPhase).toBe("unauthenticated");

  tellWindow({ kind: "signed-in", ...credentials("ann") });
  await vi.waitFor(() => expect(state().user?.id).toBe("ann"));
  tellWindow({
    kind: "refreshed",
    ...credentials("ann"),
    accessToken: "new",
    user: person("ann", { nickname: "Ann" }),
  });
  await vi.waitFor(() => expect(state()).toMatchObject({ accessToken: "new", user: { nickname: "Ann" } }));
  expect(reset).not.toHaveBeenCalled();

  // Another user's sign-in runs the reset actions first, as a sign-out would, while the renewal
  // for the same user above ran none.
  tellWindow({ kind: "signed-in", ...credentials("bob") });
  await vi.waitFor(() => expect(state().user?.id).toBe("bob"));
  expect(reset).toHaveBeenCalledOnce();
  tellWindow({ kind: "signed-out", reason: "token_expired" });
  await vi.waitFor(() => expect(state()).toMatchObject({ user: null, logoutReason: "token_expired" }));
  expect(reset.mock.calls).toEqual([["logout"], ["token_refresh_failed"]]);
  // A window that is merely told of the end neither clears the host nor calls the server.
  expect(auth.clear).not.toHaveBeenCalled();
  expect(sent.map(({ path }) => path)).not.toContain(AUTH.LOGOUT);
});

test("an account that the host opens in a window of its own leaves this one signed out", async () => {
  stored = null;
  // The save succeeds, but `redirected` means that the session belongs to another window: no user
  // here, and no error either.
  auth.save.mockResolvedValueOnce({ success: true, redirected: true });
  const { state, start } = await openWindow();
  await start();
  await state().login(form);
  expect(state()).toMatchObject({ authPhase: "unauthenticated", user: null, isLoading: false, error: null });
});

// A known code has its own text, an unknown one shows the server's words, the English validation
// message gives way to a general text, and a failed connection is named as such.
test.each([
  [{ code: "INVALID_CREDENTIALS", message: "wrong" }, "账号或密码不正确"],
  [{ code: "SOMETHING_NEW", message: "服务器的说法" }, "服务器的说法"],
  [{ code: "VALIDATION_ERROR", message: "The request is not valid." }, "登录失败，请重试"],
  [new Error("Network error: connect ECONNREFUSED"), "网络异常，请检查网络后重试"],
])("a sign-in that fails with %o says why", async (failure, text) => {
  stored = null;
  answers[AUTH.LOGIN] = () => {
    // Thrown, it makes the host's call itself fail; returned, it becomes a reply with status 400.
    if (failure instanceof Error) throw failure;
    return failure;
  };
  const { state, start } = await openWindow();
  await start();
  await expect(state().login(form)).rejects.toThrow();
  expect(state()).toMatchObject({ error: text, isLoading: false, authPhase: "unauthenticated" });
});

test("a name that was changed on another device is taken over, and asked for only then", async () => {
  const { state, start } = await openWindow();
  await start();
  // The start's own request must have taken its answer before that changes, or it could bring the
  // new name by itself.
  await vi.waitFor(() => expect(sent.map(({ path }) => path)).toContain(AUTH.PROFILE));
  answers[AUTH.PROFILE] = () => person("ann", { nickname: "Anna", revision: 2 });
  // Revision 1 is already known, so nothing is fetched: the old name stays although the server has
  // the new one.
  await state().followProfile(1);
  expect(state().user?.nickname).toBe("ann");
  await state().followProfile(2);
  expect(state().user?.nickname).toBe("Anna");
});
