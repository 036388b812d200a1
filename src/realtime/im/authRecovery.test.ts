/*
 * Drives a recovery by hand, with fake timers and a stubbed token renewal, to pin down when a
 * refused token leads to another attempt, a reconnect or a sign-out. The connection and the
 * sign-out are module-wide mocks, so their calls are cleared before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { apiService, setForcedLogoutHandler } from "#src/services/api.ts";
import { useIMStatusStore } from "../imStatus.ts";
import { createAuthRecovery } from "./authRecovery.ts";

const connection = { pause: vi.fn(), resume: vi.fn() };
const signOut = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  for (const mock of [connection.pause, connection.resume, signOut]) mock.mockClear();
  setForcedLogoutHandler(signOut);
  // With a token still held, a renewal that answers null counts as passing; the recovery signs out
  // only once this is gone.
  apiService.setAuthToken("old");
});
afterEach(() => void vi.useRealTimers());

test("a renewal that fails in passing signs nobody out, and is tried again", async () => {
  const renew = vi.spyOn(apiService, "tryRefreshTokens").mockResolvedValue(null);
  const recovery = createAuthRecovery(connection);
  recovery.start();
  recovery.start();
  // Lets the pending renewal promise settle without moving the clock.
  await vi.advanceTimersByTimeAsync(0);
  expect(renew).toHaveBeenCalledOnce();
  expect(useIMStatusStore.getState().isSignInExpired).toBe(true);

  renew.mockResolvedValue("new");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(connection.resume).toHaveBeenCalledOnce();
  expect(useIMStatusStore.getState().isSignInExpired).toBe(false);
  expect(signOut).not.toHaveBeenCalled();

  // refused again though it is new: not without a pause
  recovery.start();
  // The last renewal was under 10 seconds ago, so this start only set a timer; at 9 seconds the
  // count is still 2.
  await vi.advanceTimersByTimeAsync(9_000);
  expect(renew).toHaveBeenCalledTimes(2);
  expect(recovery.hurry()).toBe(true);
  expect(renew).toHaveBeenCalledTimes(3);
});

test("credentials that are gone end the session, and the next user starts afresh", async () => {
  vi.spyOn(apiService, "tryRefreshTokens").mockImplementation(async () => {
    apiService.clearAuth();
    return null;
  });
  const recovery = createAuthRecovery(connection);
  recovery.start();
  await vi.advanceTimersByTimeAsync(0);
  expect(signOut).toHaveBeenCalledExactlyOnceWith("centrifugo_auth_failed");
  recovery.end();
  expect(recovery.hurry()).toBe(false);
});
