/*
 * Checks memberRights against a table of places and members, always asking as "ann". Each row
 * names who asks, what differs in the conversation, the member acted on and the complete rights
 * expected.
 */
import { expect, test } from "vitest";
import type { IMConversationMember } from "../model/conversations.ts";
import { conversationOf } from "../model/testing.ts";
import { memberRights } from "./memberRights.ts";

/**
 * The id defaults to somebody other than "ann"; passing "ann" makes the member the one who asks.
 */
const person = (role: number, user_id = "ben") =>
  ({ member_type: "user", user_id, role }) as IMConversationMember;
const agent = (owner_user_id: string) =>
  ({ member_type: "agent", agent_id: "a", role: 1, owner_user_id }) as IMConversationMember;

/**
 * Rows spread this and switch on what they expect. As toEqual compares all three flags, a right
 * granted by mistake fails too.
 */
const NOTHING = { canRemove: false, canHandOver: false, canRebind: false };

// The roles are compared strictly: 2 may remove 1, but 2 beside 2 may not.
test.each([
  ["a member", { my_role: 1 }, person(1), NOTHING],
  ["a manager below", { my_role: 2 }, person(1), { ...NOTHING, canRemove: true }],
  ["a manager beside another", { my_role: 2 }, person(2), NOTHING],
  ["whoever made the group", { my_role: 3 }, person(2), { ...NOTHING, canRemove: true, canHandOver: true }],
  ["whoever made it, with themselves", { my_role: 3 }, person(3, "ann"), NOTHING],
  ["a manager, with an agent", { my_role: 2 }, agent("ben"), { ...NOTHING, canRemove: true }],
  ["whoever brought an agent", { my_role: 1 }, agent("ann"), { ...NOTHING, canRemove: true }],
  ["in a project", { my_role: 2, space_id: "p" }, person(1), NOTHING],
  ["in an archived project", { my_role: 2, space_id: "p", can_send: false }, agent("ann"), NOTHING],
  ["in a direct conversation", { my_role: 2, type: 1 as const }, person(1), NOTHING],
])("%s may do with a member what the server allows", (_who, place, member, rights) => {
  expect(memberRights(conversationOf(place), member, "ann")).toEqual(rights);
});
