/*
 * Runs the settings sync against a fake bridge that records every request body in `sent` and
 * answers with `server`. Fake time begins at 10,000 ms, so the times of choices can be compared
 * exactly. Each test chooses through the store, lets the timers run, then checks the store and
 * what was sent.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UiSettings } from "#protocol/api/auth.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { syncUiSettings } from "./uiSettingsSync.ts";
import { useUIStore } from "./useUIStore.ts";

let server: UiSettings["settings"];
let isOffline = false;
const sent = vi.fn();
const choose = useUIStore.getState();

beforeEach(() => {
  vi.useFakeTimers({ now: 10_000 });
  server = {};
  isOffline = false;
  sent.mockClear();
  fillAccountsPort({ userId: () => "me" });
  window.Norvane = {
    async apiRequest({ body }: { body?: string | { settings: UiSettings["settings"] } }) {
      // Only saving has a body, so reading the settings doesn't count; noted before the offline
      // error, so failed tries count too.
      if (body) sent(typeof body === "string" ? JSON.parse(body).settings : body.settings);
      if (isOffline) throw new Error("offline");
      return { status: 200, headers: {}, data: { success: true, data: { settings: server } } };
    },
  } as never;
});
afterEach(async () => {
  // Comes before the real timers return, while a pending send is still a fake timer.
  await runAllResetActions("logout");
  vi.useRealTimers();
  delete window.Norvane;
});

// The second choice at 10,300 restarts the 600 ms wait, so one request leaves at 10,900 with
// values read then.
test("choices that follow each other closely go in one request, with what holds by then", async () => {
  choose.setTheme("dark");
  await vi.advanceTimersByTimeAsync(300);
  choose.setColorScheme("teal");
  choose.setTheme("light");
  await vi.runAllTimersAsync();
  expect(sent.mock.calls).toEqual([
    [{ theme: { value: "light", updatedAt: 10_300 }, colorScheme: { value: "teal", updatedAt: 10_300 } }],
  ]);
});

// The local choice has time 10,000: a remote 20,000 wins and sends nothing, even if its value is
// unknown; 5,000 loses, so the local one is sent again.
test.each([
  ["a later choice on another device", { value: "light", updatedAt: 20_000 }, "light", 0],
  ["an earlier one", { value: "light", updatedAt: 5_000 }, "dark", 1],
  ["one that this version doesn't know", { value: "sepia", updatedAt: 20_000 }, "dark", 0],
  ["none", undefined, "dark", 1],
])("%s meets the one made here", async (_case, remote, theme, requests) => {
  isOffline = true;
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  choose.setTheme("dark");
  await vi.runAllTimersAsync();
  // after the first and five more tries nobody goes on asking
  expect(sent).toHaveBeenCalledTimes(6);

  sent.mockClear();
  isOffline = false;
  if (remote) server = { theme: remote };
  await syncUiSettings();
  await vi.runAllTimersAsync();
  expect(useUIStore.getState().theme).toBe(theme);
  expect(sent).toHaveBeenCalledTimes(requests);
});

test("the next person finds their own look, whatever the last one chose a moment ago", async () => {
  choose.setTheme("dark");
  await runAllResetActions("logout");
  expect(useUIStore.getState().theme).toBe("system");
  // Time 1 wins only if the earlier 10,000 is forgotten.
  server = { theme: { value: "light", updatedAt: 1 } };
  await syncUiSettings();
  await vi.runAllTimersAsync();
  expect([useUIStore.getState().theme, sent.mock.calls]).toEqual(["light", []]);
});
