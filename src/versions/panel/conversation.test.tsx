/*
 * Checks the card that shows a sub-task's conversation, and the jump from a version to the chat.
 * The card is rendered with `fetch` stubbed, so loading, keeping the answer and labelling run
 * together down to the requested address. The jump runs with a stubbed lookup and a registered
 * `enterSession`, whose calls tell whether it got through.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import type { AgentRunRecord, ConversationSegment } from "#protocol/api/chat.ts";
import { registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { apiService } from "#src/services/api.ts";
import { toast } from "#src/ui/toast.tsx";
import { navigateToConversationFromVersionPanel } from "../navigateToConversation.ts";
import { useVersionPanelLabels } from "../versionLabels.ts";
import { SubTaskConversationSegment } from "./subTaskConversationSegment.tsx";

afterEach(() => void vi.restoreAllMocks());

const openChat = vi.fn();
function Card() {
  // The blanks around the label are there to be trimmed: the first test expects the heading
  // without them.
  return (
    <SubTaskConversationSegment
      subtask={{ session_id: "session", message_id: "asked", label: " Reckon " }}
      chatApiBase="http://chat"
      token="token"
      labels={useVersionPanelLabels()}
      onNavigateToChat={openChat}
    />
  );
}
/**
 * Each call gets a fresh `Response`, since a body can be read only once.
 */
const answer = (status: number, data?: ConversationSegment) =>
  vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(async () => Response.json({ success: true, data }, { status }));
const toggle = () => fireEvent.click(screen.getByRole("button", { expanded: undefined, name: /子任务对话/ }));

it("a conversation that is gone counts as archived, and isn't asked for again", async () => {
  const fetched = answer(404);
  render(<Card />);
  expect(screen.getByRole("heading").textContent).toBe("子任务：Reckon");
  toggle();
  expect(await screen.findByText("原始对话已归档")).toBeTruthy();
  // The first click closes and the second opens. The answer is still in the card's state, so the
  // text is there at once and nothing has to be awaited.
  toggle();
  toggle();
  expect(screen.getByText("原始对话已归档")).toBeTruthy();
  expect(fetched).toHaveBeenCalledOnce();
  expect(fetched.mock.calls[0]![0]).toBe(
    "http://chat/sessions/session/conversation-segment?around_message_id=asked&before=2&after=2",
  );
});

it("shows who said what, and leads to the whole", async () => {
  // An empty `created_at` keeps the time from being drawn, so the texts compared below hold none.
  const words = { created_at: "", content_truncated: false, is_anchor: false };
  answer(200, {
    messages: [
      { ...words, id: "1", role: "user", content: "How much?" },
      {
        ...words,
        id: "asked",
        role: "assistant",
        content: "Twelve",
        content_truncated: true,
        is_anchor: true,
      },
      { ...words, id: "3", role: "tool", content: "12" },
    ],
    has_more_before: false,
    has_more_after: false,
    session_archived: false,
  });
  render(<Card />);
  toggle();
  await screen.findByText("How much?");
  // "tool" has no label of its own and shows as it is; the message that was cut ends in "…".
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual([
    "你How much?",
    "AI 助手Twelve…",
    "tool12",
  ]);
  fireEvent.click(screen.getByText("查看完整对话"));
  expect(openChat).toHaveBeenCalledWith("session", "asked");
});

it("leads to the message of a run, but to none that a rewind hides", async () => {
  const enterSession = vi.fn(async () => true);
  registerChatActions({ enterSession });
  for (const level of ["debug", "warn"] as const)
    vi.spyOn(console, level).mockImplementation(() => undefined);
  const said = vi.spyOn(toast, "error");
  // Without an assistant message the jump falls back to the user's, hence "question" in the call
  // expected below.
  const run: AgentRunRecord = {
    session_id: "session",
    assistant_message_id: null,
    user_message_id: "question",
    is_reverted_out: true,
    revert_message_id: "question",
    space_id: "space",
    organization_id: "organization",
  };
  const lookup = vi.spyOn(apiService, "call").mockResolvedValue(run);
  await navigateToConversationFromVersionPanel("run");
  expect(said).toHaveBeenCalledOnce();
  expect(enterSession).not.toHaveBeenCalled();

  lookup.mockResolvedValue({ ...run, is_reverted_out: false });
  await navigateToConversationFromVersionPanel("run");
  expect(enterSession).toHaveBeenCalledWith("space", "session", {
    organizationId: "organization",
    messageId: "question",
  });
  // a conversation of which nobody knows where it is can't be opened
  lookup.mockRejectedValue(new Error("offline"));
  // The given session makes up for the missing run, but the store has no space for "other", so the
  // count stays at the one earlier call.
  await navigateToConversationFromVersionPanel("run", { sessionId: "other" });
  expect(enterSession).toHaveBeenCalledOnce();
});
