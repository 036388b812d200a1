import { beforeEach, expect, test, vi } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import type { IMConversation, IMMessage } from "./messages.ts";
import { useIMStore } from "./useIMStore.ts";

const im = () => useIMStore.getState();

const message = (id: number, more: Partial<IMMessage> = {}): IMMessage => ({
  id,
  conversation_id: "c",
  sender_id: "other",
  sender_type: "user",
  content: `message ${id}`,
  message_type: 1,
  reply_to_id: null,
  reply_to_ref: null,
  has_attachment: false,
  metadata: {},
  created_at: `2027-01-01T00:00:${String(id).padStart(2, "0")}Z`,
  is_deleted: false,
  ...more,
});

beforeEach(() => {
  im().resetIMState();
  fillAccountsPort({ userId: () => "me" });
  const conversation = { id: "c", organization_id: "o", type: "group", name: "Team", member_count: 3 };
  useIMStore.setState({
    conversations: [{ ...conversation, last_message_at: null, last_message_preview: "" } as IMConversation],
  });
});

test("a message counts once, however often and in whatever order it arrives", () => {
  for (const id of [2, 1, 2]) im().onRealtimeMessage("c", message(id));
  expect(im().messages["c"]?.map(({ id }) => id)).toEqual([1, 2]);
  expect(im().unreadCounts).toEqual({ c: 2 });
  expect(im().conversations[0]?.last_message_preview).toBe("message 2");
});

test("a message of a conversation that is not ours is dropped", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  im().onRealtimeMessage("elsewhere", message(1));
  expect(im().messages).toEqual({});
});

test("what arrives before the reader's eyes is read", () => {
  im().openIM();
  im().setCurrentConversation("c");
  im().onRealtimeMessage("c", message(1));
  expect(im().unreadCounts).toEqual({});
});

test("a deleted message leaves the list's preview and every quotation", () => {
  const quoting = {
    reply_to_id: 2,
    reply_to_preview: { sender_id: "x", content: "secret", message_type: 1 },
  };
  for (const item of [message(1), message(2, { content: "secret" }), message(3, quoting)])
    im().onRealtimeMessage("c", item);
  im().onMessageDeleted("c", message(3));
  im().onMessageDeleted("c", message(2));
  expect(im().conversations[0]?.last_message_preview).toBe("message 1");
  expect(JSON.stringify(im().messages)).not.toContain("secret");
});

test("read receipts count each reader once, never beyond the recipients", () => {
  im().onRealtimeMessage("c", message(1, { sender_id: "me" }));
  for (const reader of ["a", "a", "b", "c"]) im().onReadReceipt("c", reader, 1);
  expect(im().messages["c"]?.[0]?.read_receipt).toEqual({ read_count: 2, recipient_count: 2 });
});
