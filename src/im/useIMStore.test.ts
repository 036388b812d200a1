import { beforeEach, expect, test, vi } from "vitest";
import type { MessageRecord, SendMessageRequest } from "#protocol/api/im.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { listKeptDrafts } from "#src/services/keptDrafts.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import type { IMMessage } from "./model/messages.ts";
import { messageOf, conversationOf } from "./model/testing.ts";
import { useMessagesSummary } from "./summary.ts";
import { useIMStore } from "./useIMStore.ts";

vi.mock("#src/realtime/imClient.ts", () => ({ subscribeChat: vi.fn(), unsubscribeChat: vi.fn() }));

const im = useIMStore.getState;
const texts = () => im().messages["c"]?.map(({ content }) => content);

/** The conversation as the server has it. */
let kept: MessageRecord[] = [];
/** What the server answers instead. */
let failure: ApiError | undefined;

beforeEach(async () => {
  localStorage.clear();
  await runAllResetActions("logout");
  fillAccountsPort({ userId: () => "me" });
  [kept, failure] = [[], undefined];
  vi.spyOn(apiService, "call").mockImplementation(answer as never);
  useIMStore.setState({ conversations: [conversationOf()], olderConversations: { o: null } });
});

async function answer(path: string, { body }: { body?: unknown } = {}): Promise<unknown> {
  if (failure) throw failure;
  if (path.endsWith("/messages") && body) {
    const { client_request_id: ref, content = "" } = body as SendMessageRequest;
    const known = kept.find(({ metadata }) => metadata.message_ref === ref);
    const message = known ?? record(kept.length + 1, { sender_id: "me", content, ref });
    if (!known) kept.push(message);
    return { message, revision: message.revision };
  }
  if (path.endsWith("/messages"))
    return {
      messages: [...kept],
      revision: Math.max(0, ...kept.map(({ revision }) => revision)),
      has_more: false,
      is_complete: true,
    };
  if (path.endsWith("/read")) return { read_seq: 0, unread_count: 0 };
  return { conversations: [conversationOf()], has_more: false, total_unread: 0 };
}

function record(id: number, { ref = `m${id}`, ...more }: { ref?: string } & Partial<MessageRecord> = {}) {
  return { ...messageOf(id), ...more, metadata: { message_ref: ref } } as MessageRecord;
}

test("what is written without a connection waits, also for the next start, and arrives once and in order", async () => {
  await im().loadMessages("c");
  failure = new ApiError("no answer", 0);
  await im().sendMessage({ convId: "c", content: "first" });
  // somebody sets the clock back
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 86_400_000 });
  await im().sendMessage({ convId: "c", content: "second" });
  vi.useRealTimers();
  expect(texts()).toEqual(["first", "second"]);

  im().resetIMState();
  useIMStore.setState({ conversations: [conversationOf()] });
  failure = undefined;
  kept.push(record(1, { content: "meanwhile" }));
  im().sendWaitingMessages();
  im().sendWaitingMessages();
  await vi.waitFor(() => expect(kept).toHaveLength(3));
  await im().loadMessages("c");
  expect(texts()).toEqual(["meanwhile", "first", "second"]);
  expect(im().pending).toEqual({});
  expect(listKeptDrafts()).toEqual([]);
});

test("a refused message says why, holds up no other, and can be sent again", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  await im().loadMessages("c");
  failure = new ApiError("blocked", 403, { code: "BLOCKED" });
  expect(await im().sendMessage({ convId: "c", content: "hello" })).toBe(false);
  expect(im().messages["c"]).toMatchObject([{ _failed: true, _failure: "BLOCKED" }]);

  failure = undefined;
  expect(await im().sendMessage({ convId: "c", content: "next" })).toBe(true);
  expect(await im().retryFailedMessage(im().messages["c"]!.at(-1)!)).toBe(true);
  expect(texts()).toEqual(["next", "hello"]);
});

test("with a full disk a message says why it waits, and goes once there is room", async () => {
  await im().loadMessages("c");
  failure = new ApiError("full", 507, { code: "DISK_FULL" });
  expect(await im().sendMessage({ convId: "c", content: "hello" })).toBe(false);
  expect(im().messages["c"]).toMatchObject([{ _optimistic: true, _failure: "DISK_FULL" }]);
  failure = undefined;
  im().sendWaitingMessages();
  await vi.waitFor(() => expect(im().messages["c"]).toMatchObject([{ id: 1 }]));
  expect(im().messages["c"]![0]!._failure).toBeUndefined();
});

test("the rail counts what the person hasn't read, wherever that is", async () => {
  const total = () => useMessagesSummary.getState().unread["o"];
  const update = { conversation_id: "c", organization_id: "o", preview: "Hi", sender_id: "ann" };
  useIMStore.setState({ unlistedUnread: { o: 4 } });
  await im().onUnreadUpdate({ ...update, counted: 2, message_id: 2 });
  expect(total()).toBe(6);
  im().markAsRead("c", 2);
  // it was on its way before the person looked
  await im().onUnreadUpdate({ ...update, counted: 2, message_id: 2 });
  expect(total()).toBe(4);
  await im().onUnreadUpdate({ ...update, counted: 3, message_id: 3 });
  await im().setConversationMuted("c", true);
  expect([total(), im().conversations[0]?.unread_count]).toEqual([4, 1]);
});

test("a reaction shows at once, and is taken back when it is refused", async () => {
  kept.push(record(1));
  await im().loadMessages("c");
  const reactions = () => im().messages["c"]?.[0]?.reactions;
  failure = new ApiError("too many", 409, { code: "REACTION_LIMIT" });
  const pressed = im().toggleReaction(im().messages["c"]![0]!, "👍");
  expect(reactions()).toEqual({ "👍": ["me"] });
  await expect(pressed).rejects.toBe(failure);
  expect(reactions()).toEqual({});
});

test.each([
  { isStored: true, isTold: true, shown: { "👍": ["me"] } },
  { isStored: true, isTold: false, shown: { "👍": ["me"] } },
  { isStored: false, isTold: false, shown: {} },
])("a reaction without an answer shows as the server has it: $isStored $isTold", async (given) => {
  const { isStored, isTold, shown } = given;
  kept.push(record(1));
  await im().loadMessages("c");
  const lost = new ApiError("no answer", 0);
  vi.mocked(apiService.call).mockImplementationOnce(async () => {
    const reacted = record(1, { revision: 2, reactions: { "👍": ["me"] }, reaction_counts: { "👍": 1 } });
    if (isStored) kept[0] = reacted;
    if (isTold) im().onMessageChanges("c", [{ revision: 2, messageId: 1, message: reacted }]);
    throw lost;
  });
  const pressed = im().toggleReaction(im().messages["c"]![0]!, "👍");
  if (isStored) await pressed;
  else await expect(pressed).rejects.toBe(lost);
  expect(im().messages["c"]?.[0]?.reactions).toEqual(shown);
});

test("the pinned messages follow what happens to one that lies too far back to be held", async () => {
  kept.push(record(1, { is_pinned: true }), record(2));
  useIMStore.setState({ pinnedMessages: { c: [kept[0]!] } });
  kept.shift();
  await im().loadMessages("c");
  const unpin = (held: IMMessage) => ({ ...held, is_pinned: false });
  im().onMessageChanges("c", [{ revision: 3, messageId: 1, message: unpin }]);
  expect(im().pinnedMessages["c"]).toEqual([]);
});

test("whoever was put out while the connection was away keeps nothing of the conversation", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  kept.push(record(1));
  await im().loadMessages("c");
  failure = new ApiError("gone", 404);
  await im().loadMessages("c");
  expect([im().conversations, im().messages]).toEqual([[], {}]);
});

test("a conversation that the newest page lacks is gone after an interruption", async () => {
  useIMStore.setState({ conversations: [conversationOf(), conversationOf({ id: "left" })] });
  await runResetActions("reconnected", "o");
  expect(im().conversations.map(({ id }) => id)).toEqual(["c"]);
});

test("conversations that come and go while the list is on its way keep to what came last", async () => {
  const ids = ["c", "left", "new"];
  const [here, left, fresh] = ids.map((id) => conversationOf({ id }));
  useIMStore.setState({ conversations: [here!, left!] });
  const page = Promise.withResolvers<unknown>();
  vi.mocked(apiService.call).mockReturnValueOnce(page.promise as never);
  const loading = im().loadConversations("o");
  im().onNewConversation(fresh!);
  im().removeConversation("left");
  page.resolve({ conversations: [here, left], has_more: false, total_unread: 0 });
  await loading;
  expect(
    im()
      .conversations.map(({ id }) => id)
      .sort(),
  ).toEqual(["c", "new"]);
});
