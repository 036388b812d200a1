import { afterEach, beforeEach, expect, test } from "vitest";
import { runAllResetActions } from "#src/services/resets.ts";
import { isSessionBusy } from "./runState.ts";
import { getSessionController } from "./sessionController.ts";
import { setSessionMessageSource } from "./sessionMessages.ts";
import { attachMainStream } from "./sessionStreams.ts";
import { createStandInEngine, type StandInOptions } from "./testing/standInEngine.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";
import { useChatStore } from "./useChatStore.ts";

const messages = () => useChatStore.getState().messagesBySessionId.s ?? [];

function openSession(options?: StandInOptions) {
  const engine = createStandInEngine(options);
  window.Norvane = { agentEngine: engine.operations };
  useChatStore.getState().setSessionMessages("s", []);
  const detach = attachMainStream("s");
  const send = (message: string, clientMessageId: string = crypto.randomUUID()) =>
    getSessionController("s").startRun({ message, options: { clientMessageId, organizationId: "o" } });
  return { engine, detach, send };
}

beforeEach(() => setSessionMessageSource(async () => ({ newCount: 0, changed: false })));
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("an answer grows on the timeline and ends as it is stored", async () => {
  const { engine, send } = openSession();
  await send("Hello", "u1");
  expect(isSessionBusy("s")).toBe(true);
  await engine.idle("s");

  const { messages: stored } = await engine.operations.readTranscript({
    sessionId: "s",
    organizationId: "o",
  });
  expect(messages().map(({ id, role }) => [id, role])).toEqual(stored.map(({ id, role }) => [id, role]));
  expect(messages()[0]).toMatchObject({ id: "u1", sendStatus: "sent" });
  expect(messages()[1]).toMatchObject({
    content: "Hello! What shall we work on?",
    stop_reason: "end_turn",
    blocks: [
      { finalized: true, partial: false },
      { finalized: true, partial: false },
    ],
    content_blocks_json: stored[1]!.content_blocks_json,
  });
  expect(isSessionBusy("s")).toBe(false);
  expect(useChatRuntimeStore.getState().openMessagesBySessionId.s).toEqual({});
});
