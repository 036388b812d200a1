/*
 * Runs allowedActions over a table of messages and conversations and compares what it grants with
 * a plain list of names. Each row overrides only the fields it is about, and the person asking is
 * "ann" throughout, at a fixed moment.
 */
import { expect, test } from "vitest";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import type { IMMessage } from "../model/messages.ts";
import { conversationOf, messageOf } from "../model/testing.ts";
import { allowedActions } from "./allowed.ts";

/**
 * A fixed clock keeps the age limit testable: the row of 2026-12-30T12:00 is exactly 48 hours old,
 * and loses Edit and Recall.
 */
const NOW = Date.parse("2027-01-01T12:00:00Z");
const file = { message_type: MESSAGE_TYPE.FILE, metadata: { message_ref: "m", file_id: "f" } };
const share = {
  message_type: MESSAGE_TYPE.CARD,
  metadata: { message_ref: "m", card: { type: "session_share_v2" } },
};
/**
 * Not sent by a user, so AskAgent is missing in its row, while Recall comes from ann owning the
 * agent.
 */
const ofAgent = { sender_type: "agent", sender_id: "pellor" } as const;
/**
 * The names stand in the order in which allowedActions builds its result; moving a field there
 * changes the joined text.
 */
const EVERYTHING = "React Reply Forward Pin Edit Recall AskAgent";

test.each<[string, Partial<IMMessage>, { my_role?: number; can_send?: boolean }, string]>([
  ["one's own words", {}, {}, EVERYTHING],
  [
    "one's own words of the day before yesterday",
    { created_at: "2026-12-30T12:00:00Z" },
    {},
    "React Reply Forward Pin AskAgent",
  ],
  ["a file", file, {}, "React Reply Forward Pin Recall AskAgent"],
  ["a share", share, {}, "React Reply Pin Recall AskAgent"],
  ["words of others", { sender_id: "ben" }, {}, "React Reply Forward Pin AskAgent"],
  [
    "words of others, for whoever manages the group",
    { sender_id: "ben" },
    { my_role: 2 },
    "React Reply Forward Pin Recall AskAgent",
  ],
  ["words of one's own agent", ofAgent, {}, "React Reply Forward Pin Recall"],
  ["where nobody can write any more", {}, { can_send: false }, "Forward Recall AskAgent"],
  ["what was recalled", { is_deleted: true }, { my_role: 3 }, ""],
  ["what isn't sent yet", { id: 0 }, {}, ""],
])("what may be done with %s", (_case, message, conversation, expected) => {
  // The owner is passed in every row, but counts only where the sender is an agent.
  const can = allowedActions(
    messageOf(1, message),
    conversationOf(conversation),
    { owner_user_id: "ann" },
    "ann",
    NOW,
  );
  const allowed = Object.entries(can).flatMap(([name, isAllowed]) =>
    isAllowed ? name.replace("can", "") : [],
  );
  expect(allowed.join(" ")).toBe(expected);
});
