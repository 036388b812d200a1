import { afterEach, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { attachMainStream, waitForWatchConfirm } from "#src/chat/runtime/sessionStreams.ts";
import { createStandInEngine } from "#src/chat/runtime/testing/standInEngine.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { handleManualCompact } from "./compactCommand.ts";

// The stores outlive a test, so sessions, models and composer text are reset, and the host is
// taken away.
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("why a conversation wasn't condensed stands below it, and the command comes back, also when the host answers at once", async () => {
  const { operations, emit } = createStandInEngine();
  const tell = (phase: "start" | "end") =>
    emit({
      sessionId: "s",
      event: { type: "agent.stream.compaction", payload: { phase, mode: "manual" } },
    } as Parameters<typeof emit>[0]);
  // Both events are sent before the promise resolves, so the end of the compaction is told before
  // its failure is known.
  operations.compactSession = async () => {
    tell("start");
    tell("end");
    return { success: false, error: "The model gave no summary." };
  };
  window.Norvane = { agentEngine: operations };
  useChatStore.getState().upsertSessionInSpace("w", { id: "s", space_id: "w" } as ChatSession);
  attachMainStream("s");
  await waitForWatchConfirm("s");
  changeComposer("x", { text: "/compact keep the names" });
  await handleManualCompact("x", "s", "");
  expect(composerContent("x").text).toBe("/compact keep the names");
  // Read anew at each call, so the second check sees the state after the frame.
  const line = () => useChatRuntimeStore.getState().statusLineBySessionId.s;
  expect(line()?.text).toContain("The model gave no summary.");
  // the next frame changes nothing
  await vi.waitFor(() => new Promise(requestAnimationFrame));
  expect(line()?.text).toContain("The model gave no summary.");
});

test.each([
  ["files are attached", { attachments: [{ id: "a" } as ChatAttachment] }],
  ["there is no model", {}],
])("the command stays in the composer when %s", async (_why, others) => {
  const { operations } = createStandInEngine();
  const compact = vi.spyOn(operations, "compactSession");
  window.Norvane = { agentEngine: operations };
  // The empty list serves both rows, but attachments are looked at first, so the first row stops
  // there.
  useModelStore.setState({ modelsLoadedAt: 1, availableModels: [] });
  useChatStore.getState().upsertSessionInSpace("w", { id: "s", space_id: "w" } as ChatSession);
  changeComposer("x", { text: "/compact keep the names", ...others });
  await handleManualCompact("x", "s", "keep the names");
  expect(composerContent("x").text).toBe("/compact keep the names");
  // The text alone would not prove this, as a failed compaction puts it back too.
  expect(compact).not.toHaveBeenCalled();
});
