/*
 * Plays the server's side of kept notices with a test gateway and a mocked API, and follows the
 * bell through loading, live events, reading and a reconnection. The steps build on each other, as
 * each expectation starts from the list that the last one left.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NOTIFICATIONS, type NotificationItem } from "#protocol/api/notifications.ts";
import { openTestWindow } from "#src/realtime/gateway/testWindow.ts";
import { apiService } from "#src/services/api.ts";
import { runResetActions } from "#src/services/resets.ts";
import { followKeptNotices } from "./keptNotices.ts";
import { notificationEmitter } from "../notificationEmitter.ts";
import { useNotificationStore } from "../useNotificationStore.ts";

/**
 * The minute must be a single digit, as it fills the last place of "10:0_"; a higher one sorts as
 * newer.
 */
const notice = (id: string, minute: number, is_read = false): NotificationItem => ({
  id,
  organization_id: "org-1",
  type: "resource_shared",
  title: id,
  body: "",
  metadata: { action: "shared" },
  is_read,
  created_at: `2026-01-01T10:0${minute}:00.000Z`,
});

let kept: NotificationItem[];
let server: Awaited<ReturnType<typeof openTestWindow>>;
const calls = vi.fn();
/**
 * A star marks what is unread.
 */
const shown = () =>
  useNotificationStore.getState().notifications.map(({ title, isRead }) => title + (isRead ? "" : "*"));
const tell = (type: string, position: string, payload: object) =>
  server.server.event("account.events", position, { type, payload });

beforeEach(async () => {
  kept = [notice("older", 1, true), notice("newer", 2)];
  server = await openTestWindow();
  // The list is answered from whatever `kept` holds at the time of the call, so a test changes the
  // server by assigning it.
  vi.spyOn(apiService, "call").mockImplementation((async (endpoint: string, options?: { body?: unknown }) => {
    calls(endpoint, options?.body);
    return endpoint === NOTIFICATIONS.LIST ? { notifications: kept, unread_count: 1 } : { unread_count: 0 };
  }) as never);
});
afterEach(() => server.close());

test("the bell holds what the server keeps beside what happened here, and all devices read it together", async () => {
  followKeptNotices();
  await vi.waitFor(() => expect(shown()).toEqual(["newer*", "older"]));
  notificationEmitter.agentEnded({ title: "ended", body: "", sessionId: "s1" });
  // The new notice takes the place of "newer". "ended" bears the present time, later than these
  // fixed ones, so sorting leaves it first.
  tell("notification.created", "1-0", { notification: notice("newest", 3), replaces: "newer" });
  await vi.waitFor(() => expect(shown()).toEqual(["ended*", "newest*", "older"]));

  const { notifications, markRead } = useNotificationStore.getState();
  for (const { id } of notifications) markRead(id);
  // Three are marked, but "older" was read before and "ended" has no metadata, so one id is
  // reported.
  await vi.waitFor(() => expect(calls).toHaveBeenLastCalledWith(NOTIFICATIONS.READ, { ids: ["newest"] }));

  // after an interruption: one was read elsewhere, one is no longer true
  kept = [notice("while away", 4)];
  await runResetActions("reconnected", "org-1", ["notifications"]);
  // "newest" and "older" are missing from the new answer and go; "ended" stays, as it arose in
  // this window.
  expect(shown()).toEqual(["ended", "while away*"]);
  // Without ids, the event covers all that the server keeps.
  tell("notification.read", "2-0", {});
  await vi.waitFor(() => expect(shown()).toEqual(["ended", "while away"]));
  tell("notification.gone", "3-0", { ids: ["while away"] });
  await vi.waitFor(() => expect(shown()).toEqual(["ended"]));
});
