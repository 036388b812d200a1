/*
 * Checks how a server page is laid over the sessions that a window already shows, with the hour
 * standing for the order and the archived status for the caller's wish to keep a session. One test
 * follows which local sessions survive, the other how a stale record merges with a newer local
 * one.
 */
import { expect, test } from "vitest";
import type { ChatSession, RunState, SessionReadState } from "#protocol/api/chat.ts";
import { mergeServerSessionList } from "./mergeServerSessionList.ts";

/** A session in which somebody last spoke at this hour. */
const session = (id: string, hour: number, more: Partial<ChatSession> = {}) =>
  ({
    id,
    created_at: `2027-01-01T${String(hour).padStart(2, "0")}:00:00Z`,
    status: "active",
    ...more,
  }) as ChatSession;

const merge = (local: ChatSession[], sessions: ChatSession[], end?: ChatSession) =>
  mergeServerSessionList(local, { sessions, end }, ({ status }) => status === "archived");

test("what is missing on a page is gone; what stands below it, or is shown from the archive, stays", () => {
  const pinned = { is_pinned: true };
  const local = [
    session("gone", 9),
    session("shown", 8, { status: "archived" }),
    session("old", 3),
    session("gone, too", 2, pinned),
  ];
  const last = session("last", 5);
  const page = [session("new", 10), last, session("pinned", 1, pinned)];
  const ids = (end?: ChatSession) => merge(local, page, end).map(({ id }) => id);
  // The page ends at hour 5, so "old" at hour 3 may lie further down and stays. "gone" at hour 9
  // should have been listed; "gone, too" is older but pinned, so its absence counts too.
  expect(ids(last)).toEqual(["new", "shown", "last", "old", "pinned"]);
  // Without an end the page is the whole list, so "old" goes as well.
  expect(ids()).toEqual(["new", "shown", "last", "pinned"]);
});

test("an answer that comes late takes back neither a run nor what was read nor new messages", () => {
  const run = (sequence: number, revision: number) =>
    ({ run_id: `${sequence}`, sequence, revision }) as RunState;
  const read = (upTo: number, completed: number) =>
    ({
      last_read_run_sequence: upTo,
      last_read_terminal_revision: 1,
      read_at: null,
      latest_completed_run_id: `${completed}`,
      latest_completed_run_sequence: completed,
      latest_completed_terminal_revision: 1,
    }) as SessionReadState;
  const known = { run_state: run(2, 1), read_state: read(2, 2), revision: 7, last_message_preview: "new" };
  // Its run has the higher revision, 9 against 1, but the lower sequence, 1 against 2, and must
  // lose.
  const late = { run_state: run(1, 9), read_state: read(1, 3), revision: 5, last_message_preview: "old" };
  const [merged] = merge([session("s", 1, known)], [session("s", 1, { ...late, title: "Named" })]);
  // Run 3 is taken from the late answer while the read position stays at 2, which leaves a reply
  // unread.
  expect(merged).toMatchObject({
    title: "Named",
    run_state: { sequence: 2 },
    read_state: { last_read_run_sequence: 2, latest_completed_run_sequence: 3 },
    has_unread_reply: true,
    last_message_preview: "new",
  });
});
