import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { TodoItem, TodoStatus } from "#protocol/agent/todo.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import { createStandInEngine } from "#src/chat/runtime/testing/standInEngine.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { MAX_MESSAGE_LENGTH } from "./constants.ts";
import { pastedFiles } from "#src/services/pastedFiles.ts";
import { editHostPendingSend } from "./queue/queuedMessages.ts";
import { obstacleTo } from "./send/obstacle.ts";
import { sendMessage } from "./send/sendMessage.ts";
import { stopFromComposer } from "./send/stopFromComposer.ts";
import { submitComposerMessage } from "./send/submitComposerMessage.ts";
import { type AgentState, summarizeTodoProgress } from "./todo/summarizeTodoProgress.ts";

const SCOPE = "conversation:s";
const text = () => composerContent(SCOPE).text;
/**
 * Reads the store anew at each call, so it can be asked before and after a step. The `!` holds
 * because `beforeEach` gives the session an empty list.
 */
const shown = () => useChatStore.getState().messagesBySessionId.s!.map(({ content }) => content);

describe("with an engine", () => {
  let engine: ReturnType<typeof createStandInEngine>;
  // Does what a person does: fills the composer, then submits it. The promise is returned so that
  // a test can look at the state before the sending has ended.
  const send = (message: string) => {
    changeComposer(SCOPE, { text: message });
    return submitComposerMessage(SCOPE, "s", (turn) => sendMessage("s", turn));
  };

  beforeEach(() => {
    engine = createStandInEngine({ paceMs: 5 });
    window.Norvane = { agentEngine: engine.operations };
    // Nothing may depend on a server here, so each call to it fails; the warnings are silenced
    // along with it.
    vi.spyOn(apiService, "call").mockRejectedValue(new Error("No server here"));
    vi.spyOn(console, "warn").mockReturnValue();
    const session = { id: "s", space_id: "w", organization_id: "o" } as ChatSession;
    useChatStore.getState().upsertSessionInSpace("w", session);
    useChatStore.getState().setSessionMessages("s", []);
    // Comes last, when the engine, the session and its empty list are in place.
    attachMainStream("s");
  });
  afterEach(async () => {
    // The stores outlive a test, so they are reset here, while the engine is still on `window`.
    await runAllResetActions("logout");
    delete window.Norvane;
  });

  test("a message that the engine refuses is in the composer again, and nowhere else", async () => {
    vi.spyOn(console, "error").mockReturnValue();
    vi.spyOn(engine.operations, "startRun").mockResolvedValueOnce({ success: false, error: "Disk full" });
    const sent = send("Hello");
    // Looked at before the `await`: the message shows at once and the composer is empty, though
    // the engine hasn't answered yet. After the refusal the two have changed places.
    expect([shown(), text()]).toEqual([["Hello"], ""]);
    await sent;
    expect([shown(), text()]).toEqual([[], "Hello"]);
  });

  test("a message whose answer was lost, but which the engine has, is not offered again", async () => {
    vi.spyOn(console, "error").mockReturnValue();
    // Taken before the spy replaces it, so the request below still reaches the engine's own
    // `startRun`.
    const { startRun } = engine.operations;
    vi.spyOn(engine.operations, "startRun").mockImplementationOnce(async (request) => {
      await startRun(request);
      // The error must come after the message is marked as sent; thrown sooner, it would look like
      // a refusal.
      await vi.waitUntil(() => useChatStore.getState().messagesBySessionId.s![0]?.sendStatus === "sent");
      throw new Error("The connection is gone");
    });
    await send("Hello");
    expect([shown()[0], text()]).toEqual(["Hello", ""]);
  });

  test("stopping before the first word gives the message back, and after it the answer stays", async () => {
    await send("Hello");
    await stopFromComposer("s");
    await engine.idle("s");
    expect([shown(), text()]).toEqual([[], "Hello"]);

    await send("Hello");
    // while it comes in, or just after
    const answers = () => [useChatRuntimeStore.getState().openMessagesBySessionId.s, shown()];
    // The exclamation mark matters: the person's own message is "Hello", so only the answer can
    // match "Hello!".
    await vi.waitUntil(() => JSON.stringify(answers()).includes("Hello!"));
    await stopFromComposer("s");
    await engine.idle("s");
    // Only the first message is compared, as how much of the answer follows depends on the moment
    // of the stop.
    expect([shown()[0], text()]).toEqual(["Hello", ""]);
  });

  test("a message that waits comes back to be changed, unless the agent has begun with it", async () => {
    await send("First");
    // Sent while the first run is still going, so it has to wait in the queue.
    await send("Second");
    const waiting = await vi.waitUntil(() => useChatStore.getState().hostPendingSendsBySessionId.s?.[0]);
    // Stands for an agent that has already begun: this one cancelling fails, and the composer must
    // stay empty. The next call reaches the engine itself and brings "Second" back.
    vi.spyOn(engine.operations, "cancelQueuedRun").mockResolvedValueOnce({
      cancelled: false,
      queuedRunIds: [],
    });
    await editHostPendingSend(waiting);
    expect(text()).toBe("");
    await editHostPendingSend(waiting);
    expect(text()).toBe("Second");
  });
});

const file = (status: ChatAttachment["status"], fileId?: string) =>
  [{ id: "a", filename: "a", mimeType: "", size: 1, status, ...(fileId && { fileId }) }] as ChatAttachment[];

const MESSAGE = { text: "Hello", attachments: [], contextRefs: [] };
/**
 * Surroundings in which nothing holds a message back. Each row below changes one thing in them or
 * in `MESSAGE`, so the obstacle can come only from that; the long text is a single character over
 * the limit.
 */
const AROUND = { connection: "connected", hasNoModel: false } as const;

test.each([
  ["a text", MESSAGE, AROUND, null],
  ["a file on its way", { ...MESSAGE, attachments: file("uploading") }, AROUND, "uploading"],
  ["a file that has arrived", { ...MESSAGE, attachments: file("ready", "f") }, AROUND, null],
  ["a file that failed", { ...MESSAGE, attachments: file("error") }, AROUND, "upload-failed"],
  ["a book", { ...MESSAGE, text: "x".repeat(MAX_MESSAGE_LENGTH + 1) }, AROUND, "too-long"],
  ["a text without a model", MESSAGE, { ...AROUND, hasNoModel: true }, "no-model"],
  ["a text without a connection", MESSAGE, { ...AROUND, connection: "reconnecting" }, "disconnected"],
] as const)("what keeps %s from going", (_what, message, around, obstacle) => {
  expect(obstacleTo(message, around)).toBe(obstacle);
});

// A picture comes with each paste, and the count says whether it is taken as a file. Spreadsheet
// cells bring real text, "bread" and a price, so the picture is left out; a file of the computer
// brings only its own name as text, so it still counts.
test.each([
  ["a screenshot", "image.png", ["Files"], "", 1],
  ["cells of a spreadsheet", "image.png", ["text/plain", "text/html", "Files"], "bread\t3.20", 0],
  ["a picture of a web page", "image.png", ["text/html", "Files"], "", 1],
  ["a file of the computer", "photo.png", ["text/plain", "Files"], "photo.png", 1],
])("pasting %s", (_what, name, types, plain, count) => {
  const files = [new File(["x"], name, { type: "image/png" })];
  expect(pastedFiles({ types, files, getData: () => plain })).toHaveLength(count);
});

/**
 * Each task has its status as its content, so the expected content tells which task was chosen as
 * the current one.
 */
const todos = (...statuses: TodoStatus[]): TodoItem[] =>
  statuses.map((status, index) => ({ id: `${index}`, content: status, status }));

// Cancelled tasks don't count: one completed and one cancelled give 1/1, and a single cancelled
// one gives 0/0 with no current task. The first two rows differ only in the agent, which turns
// "working" into "paused".
test.each<
  [TodoItem[], AgentState, ReturnType<typeof summarizeTodoProgress>["state"], string | undefined, string]
>([
  [todos("completed", "in_progress", "pending"), "working", "working", "in_progress", "1/3"],
  [todos("completed", "in_progress", "pending"), "resting", "paused", "in_progress", "1/3"],
  [todos("in_progress"), "delegated", "delegated", "in_progress", "0/1"],
  [todos("completed", "pending"), "resting", "waiting", "pending", "1/2"],
  [todos("paused", "cancelled"), "working", "paused", "paused", "0/1"],
  [todos("completed", "cancelled"), "resting", "done", "completed", "1/1"],
  [todos("cancelled"), "resting", "waiting", undefined, "0/0"],
])("a list of tasks in one line", (list, agent, state, content, progress) => {
  const summary = summarizeTodoProgress(list, agent);
  expect([summary.state, summary.current?.content, `${summary.done}/${summary.total}`]).toEqual([
    state,
    content,
    progress,
  ]);
});
