/*
 * Checks what resendMessage hands to sendMessage, and what it leaves in the composer when the send
 * is refused. The resend helper puts one message into the chat store, fakes the host's two rewind
 * operations and the api, and registers a sendMessage that turns everything down. Each test then
 * looks at the arguments which that mock received.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { RewindPreview } from "#protocol/agent/timeline.ts";
import { registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { composerContent } from "#src/chat/runtime/composerState.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { resendMessage } from "./resendMessage.ts";

// Each test installs its own host on window, so it is removed again along with the state that the
// reset actions clear.
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

/** What was sent, while no agent can be reached. */
async function resend(part: Partial<ChatMessage>) {
  const message: ChatMessage = { id: "m", role: "user", created_at: "2027-01-01T00:00:00Z", ...part };
  // With no files or records, and one message of the person at most, the rewind goes ahead without
  // a question. Otherwise resendMessage would wait for an answer that nobody gives here.
  const preview: RewindPreview = { revision: 1, messages: 1, files: [], records: [] };
  window.Norvane = {
    agentEngine: {
      previewRewind: async () => ({ success: true, ...preview }),
      rewindSession: async () => ({ success: true, rewind: { failed: [] } }) as never,
    },
  };
  vi.spyOn(apiService, "call").mockResolvedValue({ messages: [], has_more: false } as never);
  // The refusal leads past the early return in resendMessage, into the branch that decides whether
  // the words go back to the composer.
  const sendMessage = vi.fn(async () => ({ accepted: false, reason: "offline" }) as const);
  registerChatActions({ sendMessage });
  useChatStore.getState().applyLoadedMessages("s", [message], false);
  await resendMessage("s", message);
  return sendMessage;
}

test("a colleague's question that is answered anew stays the colleague's", async () => {
  const asker = { userId: "ben", name: "Ben", place: "share" } as const;
  const sendMessage = await resend({ content: "Which price?", metadata: { asker } });
  expect(sendMessage).toHaveBeenCalledWith("s", {
    message: "Which price?",
    attachments: [],
    contextBlocks: [],
    asker,
  });
  // The send was refused, yet the words don't return here: with an asker set, returnToComposer is
  // skipped.
  expect(composerContent(conversationScopeKey("s")).text).toBe("");
});

test("the files of a form go along once more", async () => {
  // The form's state and the message's attachment name the same file, "f". resendMessage reads the
  // attachments from a copy without blocks, so the file is sent beside the form that holds it.
  const state = { picture: [{ id: "f", fileId: "f" }] };
  const composer = { instanceId: "1", presetId: "cover", form: {}, state, activeAddonKeys: [] };
  const form = { type: "composer_preset", preset_id: "cover", params: {}, composer };
  const file = { type: "image", filename: "a.png", mime_type: "image/png", size: 1, file_id: "f" } as const;
  const sendMessage = await resend({ content_blocks_json: [form], attachments_json: [file] });
  expect(sendMessage).toHaveBeenCalledWith("s", {
    message: "",
    attachments: [expect.objectContaining({ fileId: "f" })],
    contextBlocks: [form],
  });
});
