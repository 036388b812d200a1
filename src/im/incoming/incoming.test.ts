import { beforeEach, describe, expect, it, test, vi } from "vitest";
import { normalizeOrganization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import type { IMConversation } from "../messages.ts";
import { useIMStore } from "../useIMStore.ts";
import { receiveChatPublication } from "./chat.ts";
import { receivePersonalPublication } from "./personal.ts";

const im = () => useIMStore.getState();
const arrive = (type: string, data?: Record<string, unknown>) => receiveChatPublication("c", { type, data });
const texts = () => im().messages["c"]?.map(({ content, is_deleted }) => (is_deleted ? "–" : content));

beforeEach(() => {
  fillAccountsPort({ userId: () => "me" });
  im().resetIMState();
  const conversation = { id: "c", organization_id: "o", member_count: 3, is_muted: false };
  useIMStore.setState({ conversations: [conversation as IMConversation] });
});

test("a conversation follows what happens in it, and what can't be understood stops nothing", () => {
  vi.spyOn(console, "error").mockReturnValue();
  arrive("im.message", { id: 1, sender_id: "ann", content: "Hello" });
  arrive("im.message", { id: 2, sender_id: "ann", content: "wrnog" });
  arrive("im.message.edited", { id: 2, sender_id: "ann", content: "right" });
  receiveChatPublication("c", null as never);
  arrive("im.message.deleted", { message_id: 1 });
  arrive("im.member.joined", { user_id: "new" });
  expect(texts()?.slice(0, 2)).toEqual(["–", "right"]);
  expect(im().conversations[0]?.member_count).toBe(3);

  arrive("im.member.left", { user_id: "ann", member_count: 2 });
  expect(im().conversations[0]?.member_count).toBe(2);
  arrive("im.member.left", { user_id: "me" });
  expect(im().conversations).toEqual([]);
});

describe("an agent's answer", () => {
  const piece = (stage: string, attempt: number, more: object = {}) =>
    arrive(`im.agent.message.${stage}`, {
      message_ref: "r",
      sender_id: "agent",
      conversation_id: "c",
      attempt,
      ...more,
    });

  it("is over with its end: late pieces count only when they belong to the next try", () => {
    piece("stream", 1, { stream_seq: 1, delta: "Half" });
    piece("stream", 1, { stream_seq: 2, delta: " way", conversation_id: "elsewhere" });
    piece("error", 1, { can_retry: true });
    piece("stream", 1, { stream_seq: 3, delta: "late" });
    expect(texts()).toEqual(["Half"]);
    piece("stream", 2, { stream_seq: 1, delta: "Again" });
    expect(texts()).toEqual(["Again"]);
  });
});

test.each([
  ["elsewhere", {}, true, 1],
  ["before the user's eyes", { isIMActive: true, currentConversationId: "c" }, true, 0],
  ["on the screen of another window", { isIMActive: true, currentConversationId: "c" }, false, 1],
])("a mention notifies: %s", async (_where, state, hasFocus, count) => {
  const notify = vi.spyOn(notificationEmitter, "imMention").mockReturnValue();
  vi.spyOn(document, "hasFocus").mockReturnValue(hasFocus);
  useIMStore.setState(state);
  await receivePersonalPublication({
    type: "im.mention",
    data: { conversation_id: "c", sender_name: "Ann" },
  });
  expect(notify).toHaveBeenCalledTimes(count);
  await receivePersonalPublication({ type: "im.mention", data: { conversation_id: "c", is_muted: true } });
  expect(notify).toHaveBeenCalledTimes(count);
});

test("somebody who changes their profile keeps the name that they carry in the organisation", async () => {
  useOrganizationStore.setState({ selectedOrganization: normalizeOrganization({ id: "clinic" }) });
  for (const [organization_id, nickname] of [
    ["clinic", "Dr. Berg"],
    ["club", "Bobby"],
  ])
    await receivePersonalPublication({
      type: "im.user.profile.updated",
      data: { organization_id, id: "bob", nickname, username: "bob", avatar: "", revision: 2 },
    });
  expect(useUserProfileCache.getState().getDisplayName("bob")).toBe("Dr. Berg");
});
