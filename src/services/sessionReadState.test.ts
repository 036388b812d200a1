/*
 * Checks which values pass as a read state and how two records of a session merge, including
 * records that lack a state.
 */
import { expect, test } from "vitest";
import { mergeSessionReadState, parseSessionReadState, type SessionReadState } from "./sessionReadState.ts";

/**
 * Builds a state from pairs of sequence and revision. The run id follows from the sequence, so [2,
 * 1] gives "run-2"; a null pair sets all three completed fields to null.
 */
const state = (
  read: [number, number],
  completed: [number, number] | null,
  readAt: string | null = null,
): SessionReadState => ({
  last_read_run_sequence: read[0],
  last_read_terminal_revision: read[1],
  read_at: readAt,
  latest_completed_run_id: completed && `run-${completed[0]}`,
  latest_completed_run_sequence: completed && completed[0],
  latest_completed_terminal_revision: completed && completed[1],
});

test.each([
  ["no object", null],
  ["a time as a number", { ...state([1, 0], null), read_at: 5 }],
  ["a negative sequence", state([-1, 0], null)],
  ["a fractional revision", state([1, 0.5], null)],
  ["a completed run without its sequence", { ...state([1, 0], [2, 0]), latest_completed_run_sequence: null }],
])("%s is no read state", (_name, value) => {
  expect(parseSessionReadState(value)).toBeNull();
});

// Each row gives the existing state, the incoming one, the merged one and the unread flag. In the
// third, read [3, 0] is kept, completed [4, 0] comes in, and 4 after 3 is unread.
test.each([
  [
    "a later look clears the mark",
    state([1, 0], [2, 1]),
    state([2, 1], [2, 1]),
    state([2, 1], [2, 1]),
    false,
  ],
  [
    "an old answer moves nothing back",
    state([3, 0], [3, 0]),
    state([1, 0], [2, 0]),
    state([3, 0], [3, 0]),
    false,
  ],
  [
    "each side comes from whoever knows more",
    state([3, 0], [3, 0]),
    state([1, 0], [4, 0]),
    state([3, 0], [4, 0]),
    true,
  ],
  [
    "a tie goes to the newer answer",
    state([2, 0], null, "old"),
    state([2, 0], null, "new"),
    state([2, 0], null, "new"),
    false,
  ],
  ["an invalid answer changes nothing", state([1, 0], [2, 0]), { read_at: 5 }, state([1, 0], [2, 0]), true],
])("%s", (_name, existing, incoming, merged, hasUnread) => {
  // The flag starts as true, so a false in the result must come from comparing positions.
  const session = { id: "s", has_unread_reply: true, read_state: existing };
  expect(mergeSessionReadState(session, { read_state: incoming })).toEqual({
    id: "s",
    has_unread_reply: hasUnread,
    read_state: merged,
  });
});

test("records that say nothing about reading", () => {
  const known = { has_unread_reply: true, read_state: null };
  // Without the key the very same object comes back, not a copy; with a null state on both sides
  // the existing flag still wins.
  expect(mergeSessionReadState(known, { has_unread_reply: false })).toBe(known);
  expect(mergeSessionReadState(known, { has_unread_reply: false, read_state: null })).toEqual(known);
  expect(
    mergeSessionReadState({ has_unread_reply: true }, { has_unread_reply: false, read_state: null }),
  ).toEqual({
    has_unread_reply: false,
    read_state: null,
  });
});
