/*
 * Calls askAgentAbout with a stubbed server and stubbed chat actions, then looks at what was
 * handed to sendMessage. The thread is made to hold more files than one message may carry, so that
 * both the order of the files and the note on those left out can be seen.
 */
import { expect, test, vi } from "vitest";
import { type ChatActions, registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { apiService } from "#src/services/api.ts";
import { messageOf } from "../model/testing.ts";
import { askAgentAbout } from "./askAgent.ts";

test("an agent gets what lies in a message and its thread, and not only the words", async () => {
  const file = (id: string, message_ref: string) => ({
    message_ref,
    file_id: id,
    file_name: `${id}.md`,
    file_type: "text/markdown",
    file_size: 7,
  });
  const card = { type: "document", resource_id: "d1", name: "Launch plan" };
  // This message is passed as the one asked about and comes back as the thread's root too; its
  // file must still be attached once.
  const root = { ...messageOf(1), content: "Which one?", metadata: file("budget", "m1") };
  const replies = [
    { ...messageOf(2), content: "This", metadata: { message_ref: "m2", card } },
    { ...messageOf(3), content: "", metadata: file("offer", "m3") },
  ];
  // With budget and offer these nine make eleven files. Ten are attached, newest answers first, so
  // old0 is the one left out.
  const older = Array.from({ length: 9 }, (_, at) => ({ ...messageOf(9), metadata: file(`old${at}`, "m9") }));
  const task = { session: { organization_id: "o" }, session_id: "s", space_id: "w", default_prompt: "Well?" };
  // Only the path tells the two calls apart: the one with "thread" in it gets the thread, any
  // other the task.
  vi.spyOn(apiService, "call").mockImplementation((async (path: string) =>
    path.includes("thread") ? { root, replies: [...older, ...replies] } : task) as never);
  const sendMessage = vi.fn<ChatActions["sendMessage"]>(async () => ({ accepted: true }));
  registerChatActions({ sendMessage, enterSession: async () => true });

  // The question is empty, and the words sent are the task's default prompt.
  await askAgentAbout(root, "a", "");
  const { message, attachments, contextBlocks } = sendMessage.mock.calls[0]![1];
  expect(message).toBe("Well?");
  expect(attachments).toMatchObject([
    { fileId: "budget", filename: "budget.md", status: "ready" },
    { fileId: "offer" },
    ...older
      .toReversed()
      .slice(0, 8)
      .map(({ metadata }) => ({ fileId: metadata.file_id })),
  ]);
  expect(contextBlocks).toMatchObject([{ files_left_out: ["old0.md"] }]);
  const said = (contextBlocks![0] as unknown as { messages: string }).messages;
  expect(said).toContain("[budget.md] Which one?");
  expect(said).toContain("[Launch plan](norvane://resource/kivdoc/d1) This");
});
