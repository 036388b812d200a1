import { act, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { beforeEach, describe, expect, it, test, vi } from "vitest";
import { useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { normalizeOrganization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { useNotificationStore } from "#src/notifications/useNotificationStore.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { tellProjectGone } from "#src/spaces/useProjectStore.ts";
import { ToastHost } from "#src/ui/toast.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { imDrafts } from "../model/drafts.ts";
import { EMPTY_LOG, takePage } from "../model/log.ts";
import { getIMMessageKey } from "../model/messages.ts";
import { conversationOf, messageOf } from "../model/testing.ts";
import { useIMStore } from "../useIMStore.ts";
import { handleChatPublication } from "./chat.ts";
import { handlePersonalPublication } from "./personal.ts";

const im = useIMStore.getState;
const arrive = async (...events: [type: string, data: object][]) => {
  for (const [type, data] of events) handleChatPublication("c", { type, data: { ...data } });
  await new Promise((resolve) => requestAnimationFrame(resolve));
};
const texts = () => im().messages["c"]?.map(({ content, is_deleted }) => (is_deleted ? "–" : content));

beforeEach(async () => {
  await runAllResetActions("logout");
  fillAccountsPort({ userId: () => "me" });
  vi.spyOn(apiService, "call").mockResolvedValue({ replies: [] } as never);
  const page = { messages: [messageOf(1)], revision: 1, has_more: false };
  useIMStore.setState({
    conversations: [conversationOf()],
    logs: { c: takePage(EMPTY_LOG, page).log },
    messages: { c: page.messages },
  });
});

test("a conversation follows what happens in it, and what can't be understood stops nothing", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const part = { conversation_id: "c", message_id: 1, message_ref: "m1" };
  let writes = 0;
  const end = useIMStore.subscribe(() => writes++);
  const reaction = { ...part, emoji: "👍", user_id: "ben", count: 7 };
  await arrive(
    ["im.message", messageOf(2)],
    ["im.message.edited", messageOf(2, { revision: 3, content: "right" })],
    ["im.message", null as never],
    ["im.reaction.added", { ...reaction, revision: 4 }],
  );
  end();
  expect(writes).toBe(1);
  expect(texts()).toEqual(["message 1", "right"]);
  expect(im().messages["c"]?.[0]).toMatchObject({
    reactions: { "👍": ["ben"] },
    reaction_counts: { "👍": 7 },
  });
  await arrive(["im.message.deleted", { ...part, revision: 5 }]);
  expect(texts()).toEqual(["–", "right"]);
});

test("the list goes on showing somebody's last words when the system notes something", async () => {
  await arrive(["im.message", messageOf(2)]);
  await arrive(["im.message", messageOf(3, { message_type: 5, sender_type: "system", content: "" })]);
  expect(im().conversations[0]).toMatchObject({ last_message_preview: "message 2", last_message_type: 1 });
});

describe("an agent's answer", () => {
  const piece = (stage: string, attempt: number, more: object = {}): [string, object] => [
    `im.agent.message.${stage}`,
    { message_ref: "r", sender_id: "agent", conversation_id: "c", attempt, ...more },
  ];

  it("stands at the end until it has its number, and late pieces count only for the next try", async () => {
    await arrive(
      piece("stream", 1, { stream_seq: 1, content: "Half" }),
      piece("stream", 1, { stream_seq: 2, content: "Half way", conversation_id: "elsewhere" }),
      ["im.message", messageOf(2)],
      piece("error", 1, { can_retry: true }),
      piece("stream", 1, { stream_seq: 3, content: "late" }),
    );
    expect(texts()).toEqual(["message 1", "message 2", "Half"]);

    const metadata = { message_ref: "r", agent_attempt: 1 };
    await arrive(["im.message", messageOf(3, { sender_type: "agent", content: "Half", metadata })]);
    await arrive(piece("stream", 2, { stream_seq: 1, content: "Again" }), ["im.message", messageOf(4)]);
    expect(texts()).toEqual(["message 1", "message 2", "message 4", "Again"]);
  });
});

test.each<[string, Partial<IMConversation>, number, object?]>([
  ["elsewhere", {}, 1],
  ["muted", { is_muted: true }, 0],
  ["read in another window meanwhile", { read_seq: 2 }, 0],
  ["by the call that comes from the server", {}, 0, { mention: true }],
])("the bell tells of a conversation once: %s", async (_where, conversation, count, more = {}) => {
  vi.useFakeTimers();
  useIMStore.setState({ conversations: [conversationOf(conversation)] });
  const update = { conversation_id: "c", organization_id: "o", sender_id: "ann", sender_name: "Ann" };
  const told = [1, 2].map((id) =>
    handlePersonalPublication({
      type: "im.unread.update",
      data: { ...update, ...more, counted: id, message_id: id, preview: `message ${id}` },
    }),
  );
  await vi.runAllTimersAsync();
  await Promise.all(told);
  vi.useRealTimers();
  const bodies = () => useNotificationStore.getState().notifications.map(({ body }) => body);
  expect(bodies()).toEqual(Array(count).fill("Ann：message 2"));
  // the last one was recalled
  const last_message_reference = { kind: "norvane_ref", message_ref: "m1", norvane_message_id: "1" };
  const changes = { conversation_id: "c", organization_id: "o", last_message_reference };
  await handlePersonalPublication({ type: "im.conversation.updated", data: changes });
  expect(bodies()).toEqual([]);
});

test("the bell tells of words from an organisation that isn't open, by who said them", async () => {
  vi.useFakeTimers();
  const elsewhere = conversationOf({ id: "d", organization_id: "club", type: 1, name: "" });
  const last_message_reference = { kind: "norvane_ref", message_ref: "m", norvane_message_id: "1" } as const;
  const record = {
    ...elsewhere,
    last_seq: 1,
    last_message_reference,
    last_message_preview: "Hi",
    members: [],
  };
  vi.mocked(apiService.call).mockResolvedValueOnce(record as never);
  const told = handlePersonalPublication({
    type: "im.unread.update",
    data: {
      conversation_id: "d",
      organization_id: "club",
      sender_id: "ann",
      sender_name: "Ann",
      counted: 1,
      message_id: 1,
      preview: "Hi",
    },
  });
  await vi.runAllTimersAsync();
  await told;
  vi.useRealTimers();
  expect(useNotificationStore.getState().notifications).toMatchObject([
    { title: "Ann", body: "Hi", target: { id: "d", organizationId: "club" } },
  ]);
});

test("somebody who changes their profile keeps the name that they carry in the organisation", async () => {
  const bob = { id: "m", user_id: "bob", role: "editor", joined_at: "", user: { nickname: "Bob" } } as const;
  useOrganizationStore.setState({
    selectedOrganization: normalizeOrganization({ id: "clinic" }),
    members: [bob],
  });
  for (const [organization_id, nickname] of [
    ["clinic", "Dr. Berg"],
    ["club", "Bobby"],
  ])
    await handlePersonalPublication({
      type: "im.user.profile.updated",
      data: { organization_id, id: "bob", nickname, username: "bob", avatar: "", revision: 2 },
    });
  expect(useUserProfileCache.getState().getDisplayName("bob")).toBe("Dr. Berg");
  expect(useOrganizationStore.getState().members[0]?.user.nickname).toBe("Dr. Berg");
});

test("whoever is no longer in a project hears it once, and not of its group, too", async () => {
  const project = { space_id: "shop", space_name: "Shop", name: "Shop" };
  useIMStore.setState({
    conversations: [conversationOf(project), conversationOf({ id: "group", name: "Lunch" })],
  });
  render(createElement(ToastHost));
  tellProjectGone({ id: "shop", name: "Shop" });
  for (const conversation_id of ["c", "group"])
    await act(() =>
      handlePersonalPublication({ type: "im.member.left", data: { conversation_id, user_id: "me" } }),
    );
  const told = screen.getAllByRole("status").map(({ textContent }) => textContent);
  expect(told).toEqual(["你已不在此群聊中Lunch", "你已不在 Project「Shop」中"]);
});

test("whoever is put out of a group gets what they were writing there, and finds it when they come back", async () => {
  imDrafts.keep("c", { content: "[@Ben](mention:user/ben) bring the" });
  useIMStore.setState({
    pending: { c: [messageOf(0, { content: "On my way", sender_id: "me", _optimistic: true })] },
  });
  render(createElement(ToastHost));
  await act(() =>
    handlePersonalPublication({ type: "im.member.left", data: { conversation_id: "c", user_id: "me" } }),
  );
  expect(await screen.findByText(/On my way\s@Ben bring the/)).toBeTruthy();
  expect(screen.getByRole("button", { name: "复制" })).toBeTruthy();
  expect(imDrafts.read("c")).not.toBeNull();
});

test("a file that is recalled while somebody looks at it is gone from their screen", async () => {
  const file = { id: "f", kind: "pdf", url: "/f", name: "Offer.pdf" } as const;
  useResourceLightboxStore.getState().open([{ ...file, sourceMessageId: getIMMessageKey(messageOf(1)) }]);
  const recalled_by = { id: "ben", name: "Ben" };
  const about = { conversation_id: "c", message_id: 1, message_ref: "m1", revision: 2 };
  render(createElement(ToastHost));
  await act(() => arrive(["im.message.deleted", { ...about, recalled_by }]));
  expect(useResourceLightboxStore.getState().isOpen).toBe(false);
  expect(screen.getByText("Ben 撤回了一条消息")).toBeTruthy();
});
