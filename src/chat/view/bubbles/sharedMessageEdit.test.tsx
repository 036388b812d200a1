/*
 * Tests how a guest changes their own message in a shared conversation, through the whole user
 * bubble instead of the form alone. The request and the reconciling that follows it are mocked,
 * while the stores are real and are filled by mayWrite. The tests cover who is offered the button,
 * what survives a refused change, and how copied conversations are kept apart from the words
 * around them.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import type { SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { buildConversationReference } from "#src/chat/runtime/conversationReference.ts";
import { reconcileEditedMessage } from "#src/chat/runtime/guestSessions.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { editSharedMessage } from "#src/chat/runtime/shareRequests.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { ApiError } from "#src/services/api.ts";
import { UserMessageBubble } from "./userMessage.tsx";

// Replaces one function and spreads the real module around it, so other imports from there still
// work.
vi.mock("#src/chat/runtime/shareRequests.ts", async (original) => ({
  ...(await original<object>()),
  editSharedMessage: vi.fn(),
}));
// Resolves with nothing, so the form's await goes through and the message given to the bubble
// stays as the test made it.
vi.mock("#src/chat/runtime/guestSessions.ts", async (original) => ({
  ...(await original<object>()),
  reconcileEditedMessage: vi.fn(async () => {}),
}));

const save = vi.mocked(editSharedMessage);

// The signed-in user is ben, and by default he may write; a test that needs another state sets it
// afterwards. Storage is emptied so that nothing written there reaches the next test.
beforeEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
  useAuthStore.setState({ user: { id: "ben" } as never });
  mayWrite(true);
});

/**
 * Fills two stores that belong together: one says that session s is reached as a grantee through a
 * share, the other holds that share's detail with the right to chat. The share id must be the same
 * in both.
 */
function mayWrite(can_chat: boolean) {
  useSharedSessionAccessStore.getState().setSharedAccess("s", { role: "grantee", shareId: "share" });
  const detail = { id: "share", version: 1, can_chat } as SessionShareDetail;
  useSessionShareStore.setState({
    sessionShares: { share: { detail, loadState: "loaded", accessDenied: false } },
  });
}

/**
 * The asker in the metadata makes a message somebody's own: with userId ben it belongs to the
 * signed-in user, with cem to a colleague.
 */
const messageBy = (userId: string, content = "Two offers"): ChatMessage => ({
  id: "m",
  role: "user",
  created_at: "2026-01-01T00:00:00Z",
  content,
  metadata: { asker: { userId, name: userId, place: "share" } },
});

const bubble = (message: ChatMessage) => (
  <UserMessageBubble message={message} sessionId="s" tabScopeKey={null} />
);

const EDIT = { name: "编辑" };

test("only their own words, and only while they may write, can guests change", () => {
  const offers = (writer: string, can_chat: boolean) => {
    mayWrite(can_chat);
    const { unmount } = render(bubble(messageBy(writer)));
    const isOffered = screen.queryByRole("button", EDIT) !== null;
    // Each case is taken down before the next is rendered, as two bubbles on screen could give
    // queryByRole two buttons, and it throws on more than one.
    unmount();
    return isOffered;
  };
  // Only the first case meets both conditions. The second takes away the right to write, the third
  // changes the writer.
  expect([offers("ben", true), offers("ben", false), offers("cem", true)]).toEqual([true, false, false]);
});

test("a refused change says why and keeps the words, also out of sight, until it is saved", async () => {
  const { unmount } = render(bubble(messageBy("ben")));
  fireEvent.click(screen.getByRole("button", EDIT));
  const field = await screen.findByRole("textbox");
  expect(document.activeElement).toBe(field);
  fireEvent.change(field, { target: { value: " Three offers " } });
  // Refuses one call only, so the later save in this test can be given its own answer.
  save.mockRejectedValueOnce(new ApiError("Conflict", 409, { code: "VERSION_CONFLICT" } as never));
  await act(async () => fireEvent.keyDown(field, { key: "Enter", ctrlKey: true }));
  // The spaces typed around the words are gone in the request, and the last argument is the
  // content that the edit started from.
  expect(save).toHaveBeenLastCalledWith("share", "m", "Three offers", "Two offers");
  expect(screen.getByRole("alert").textContent).toBeTruthy();
  // A new bubble is rendered after this one is gone, so the words found next can't come from the
  // state of the first component.
  unmount();

  render(bubble(messageBy("ben")));
  expect(await screen.findByDisplayValue(/Three offers/)).toBeTruthy();
  save.mockResolvedValueOnce({ message_id: "m" });
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "保存" })));
  // The second argument is the id from the answer of the save, not the one from the message,
  // though both are m here.
  expect(reconcileEditedMessage).toHaveBeenLastCalledWith("s", "m");
  expect(screen.queryByRole("textbox")).toBeNull();
});

test("a copied conversation that a guest has pasted shows by its name, beside their own words", () => {
  // Built by the real function, so the test follows the format of references without spelling it
  // out.
  const copied = buildConversationReference({ threadId: "4f1c", title: "Rates" });
  render(bubble(messageBy("ben", `${copied}\n\nCompare them`)));
  expect(screen.getByText("Rates")).toBeTruthy();
  expect(screen.getByText("Compare them")).toBeTruthy();
});

test("who edits a message with a copied conversation sees their own words, and it stays", async () => {
  const copied = buildConversationReference({ threadId: "4f1c", title: "Rates" });
  const before = `${copied}\n\nCompare them`;
  render(bubble(messageBy("ben", before)));
  fireEvent.click(screen.getByRole("button", EDIT));
  const field = await screen.findByDisplayValue("Compare them");
  fireEvent.change(field, { target: { value: "Compare all" } });
  save.mockResolvedValueOnce({ message_id: "m" });
  await act(async () => fireEvent.keyDown(field, { key: "Enter", ctrlKey: true }));
  // The field held only "Compare them", yet the reference is put back in front of the new words,
  // and the old content is sent whole for the comparison.
  expect(save).toHaveBeenLastCalledWith("share", "m", `${copied}\n\nCompare all`, before);
});
