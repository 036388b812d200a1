/*
 * Runs the rewind flow against a faked host and checks when it goes ahead, when it asks first and
 * when it refuses. Requests start in requestRewindPreview, and a question shows up as
 * rewindPreview in the timeline store. The tests answer it with confirmRewindPreview or
 * cancelRewindPreview, which settles the promise that the request returned. Where a question is
 * expected, that promise must not be awaited before the answer is given.
 */
import { Timer } from "lucide-react";
import { afterEach, expect, test, vi } from "vitest";
import type { Rewind, RewindPreview } from "#protocol/agent/timeline.ts";
import type { ChatSession } from "#protocol/api/chat.ts";
import { composerContent } from "#src/chat/runtime/composerState.ts";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { namesOfOutlasting } from "./goingMessages.ts";
import { cancelRewindPreview, confirmRewindPreview, requestRewindPreview } from "./rewind.ts";
import { useTimelineStore } from "./useTimelineStore.ts";

afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("an ended run of a project's task is neither written anew nor taken back", async () => {
  const task_run = { project_id: "p", task_id: "t", task_run_id: "r" };
  const run_state = { status: "completed" };
  useChatStore.getState().upsertSessionInSpace("w", { id: "s", task_run, run_state } as ChatSession);
  const rewindSession = vi.fn();
  // No previewRewind is given: a task run that is over is turned away before a preview is fetched.
  window.Norvane = { agentEngine: { rewindSession } };
  const request = { sessionId: "s", targetMessageId: "m", keep: "before" } as const;
  expect(await requestRewindPreview({ ...request, intent: "resend" })).toBe(false);
  expect(rewindSession).not.toHaveBeenCalled();
});

// Any kind of document that failed to go back holds the sending back, so the request gives false.
// Only a resend then puts the words into the composer; an edit leaves it alone.
test.each([
  { intent: "edit", failed: [], isSent: true, composed: "" },
  { intent: "edit", failed: ["kivdoc"], isSent: false, composed: "" },
  { intent: "resend", failed: ["kivdoc"], isSent: false, composed: "Write it" },
] as const)(
  "to $intent with $failed.length kinds of documents that didn't go back: sent is $isSent",
  async ({ intent, failed, isSent, composed }) => {
    vi.spyOn(apiService, "call").mockResolvedValue({ messages: [], sessions: [], has_more: false } as never);
    // Nothing but the message itself is affected, so all three cases run through without a
    // question.
    const preview: RewindPreview = { revision: 1, messages: 1, files: [], records: [] };
    window.Norvane = {
      agentEngine: {
        previewRewind: async () => ({ success: true, ...preview }),
        rewindSession: async () => ({ success: true, rewind: { failed: [...failed] } as unknown as Rewind }),
      },
    };
    const session = { id: "s", organization_id: "o", space_id: "w", status: "active" } as ChatSession;
    useChatStore.getState().upsertSessionInSpace("w", session);
    const message = { id: "m", role: "user", content: "Write it", created_at: "2027-01-01T00:00:00Z" };
    // The message has to be in the store beforehand: its words are read from there before the
    // rewind, as the reload afterwards is answered with no messages.
    useChatStore.getState().applyLoadedMessages("s", [message as ChatMessage], false);
    expect(await requestRewindPreview({ sessionId: "s", targetMessageId: "m", keep: "before", intent })).toBe(
      isSent,
    );
    expect(composerContent(conversationScopeKey("s")).text).toBe(composed);
  },
);

test("where another window has gone back first, nobody is asked to do so again", async () => {
  // The host's fresh preview counts 0 messages, which is how executeRewind recognises that the
  // rewind has already happened.
  const back: RewindPreview = { revision: 2, messages: 0, files: [], records: [] };
  window.Norvane = {
    agentEngine: {
      previewRewind: async () => ({ success: true, ...back }),
      rewindSession: async () => ({ success: false, code: "PREVIEW_STALE", error: "" }),
    },
  };
  // A rollback reaches askPerson without awaiting anything, so the question is in the store as
  // soon as this call returns, and can be confirmed right away.
  const going = requestRewindPreview({
    sessionId: "s",
    targetMessageId: "m",
    keep: "upTo",
    intent: "rollback",
  });
  // Confirms the older revision 1 with 2 messages. The host calls it stale, the preview is fetched
  // again, and its 0 messages end the matter as true instead of as a new question.
  await confirmRewindPreview({ preview: { ...back, revision: 1, messages: 2 }, leave: [], filesToo: true });
  expect(await going).toBe(true);
  expect(useTimelineStore.getState().rewindPreview).toBeNull();
});

test("who sends a message anew is asked first where an automation that it led to would go on", async () => {
  registerToolCards({
    create_automation: {
      icon: Timer,
      labelKey: "kivtracker:tool.create",
      compactSummary: ({ name }) => String(name),
      outlastsRewind: true,
    },
  });
  const created_at = "2027-01-01T00:00:00Z";
  const make = (id: string, name: string) => ({
    type: "tool_use",
    id,
    name: "create_automation",
    input: { name },
  });
  const end = (tool_use_id: string, is_error: boolean) => ({
    type: "tool_result",
    tool_use_id,
    content: "",
    is_error,
  });
  // Two automations are called for, but only "a" has a result without an error. "b" was refused,
  // so it made nothing that could go on, and only "Sums" is named.
  const blocks = [make("a", "Sums"), make("b", "Refused"), end("a", false), end("b", true)];
  const messages = [
    { id: "m", role: "user", content: "Each morning", created_at },
    { id: "answer", role: "assistant", content_blocks_json: blocks, created_at },
  ] as ChatMessage[];
  // Files and records are empty and there is just one question of the person, so the automation
  // alone is what brings up the question.
  const preview: RewindPreview = { revision: 1, messages: 2, files: [], records: [] };
  const rewindSession = vi.fn();
  window.Norvane = {
    agentEngine: { previewRewind: async () => ({ success: true, ...preview }), rewindSession },
  };
  useChatStore.getState().applyLoadedMessages("s", messages, false);
  const request = { sessionId: "s", targetMessageId: "m", keep: "before", intent: "resend" } as const;
  const going = requestRewindPreview(request);
  // The preview and the loading are awaited before the question appears, hence the waiting here.
  await vi.waitFor(() => expect(useTimelineStore.getState().rewindPreview).toMatchObject(request));
  expect(rewindSession).not.toHaveBeenCalled();
  expect(namesOfOutlasting(messages)).toEqual(["Sums"]);
  // Cancelling settles the pending request with false, without the host having been told to
  // rewind.
  cancelRewindPreview();
  expect(await going).toBe(false);
});

test("whoever edits a message far up is asked before all that came after it goes for good", async () => {
  const created_at = "2027-01-01T00:00:00Z";
  // All three are the person's own words. Going back to before "old" takes 3 of them, and more
  // than one is enough to ask.
  const words = ["old", "newer", "newest"].map((id) => ({ id, role: "user", content: id, created_at }));
  const preview: RewindPreview = { revision: 1, messages: 3, files: [], records: [] };
  const rewindSession = vi.fn();
  window.Norvane = {
    agentEngine: { previewRewind: async () => ({ success: true, ...preview }), rewindSession },
  };
  // The api supplies "old" and "newer", while the store starts with "newest" alone. The target
  // must be loaded first: goingMessages finds nothing for an unknown id, and the count of own
  // words would be 0.
  vi.spyOn(apiService, "call").mockResolvedValue({ messages: words.slice(0, 2), has_more: false } as never);
  useChatStore.getState().applyLoadedMessages("s", words.slice(2) as ChatMessage[], true);
  const request = { sessionId: "s", targetMessageId: "old", keep: "before", intent: "edit" } as const;
  const going = requestRewindPreview(request);
  await vi.waitFor(() => expect(useTimelineStore.getState().rewindPreview).toMatchObject(request));
  // The question must come before anything is taken back, so the host has had no call yet.
  expect(rewindSession).not.toHaveBeenCalled();
  cancelRewindPreview();
  expect(await going).toBe(false);
});
