import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { createStandInEngine } from "#src/chat/runtime/testing/standInEngine.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { openDraftConversation } from "#src/chat/sessions/newTask.ts";
import { showSession, startDraftSessionForSpace } from "#src/chat/sessions/sessionCore.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceListStore } from "#src/spaces/useSpaceListStore.ts";
import { addPreset } from "#src/chat/runtime/addPreset.ts";
import { registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { useSlashCommandStore } from "#src/chat/runtime/slashCommands.ts";
import { submitComposerMessage } from "./submitComposerMessage.ts";
import { sendTurn } from "./sendTurn.ts";

const DRAFT = draftScopeKey("w");
const SCOPE = conversationScopeKey("new");
/**
 * With `sessionId` null, `sendTurn` has to get a session first. The scope key must be the one that
 * the text was written under, since tabs and words are moved from there.
 */
const PLACE = { spaceId: "w", organizationId: "o", sessionId: null, scopeKey: DRAFT };
const session = (id: string) => ({ id, space_id: "w", organization_id: "o" }) as ChatSession;
const shown = () => useChatStore.getState().currentSessionIdBySpaceId.w;

/** What happens while the new conversation is being made. */
let meanwhile: () => void;

beforeEach(() => {
  window.Norvane = { agentEngine: createStandInEngine().operations };
  // The mock below reads this variable when it is called, not when it is set up, so a test can
  // still replace it after this hook.
  meanwhile = () => undefined;
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(apiService, "call").mockImplementation(async (endpoint) => {
    // Only the endpoint that makes a conversation gets an answer. Any other call is rejected, as
    // if there were no server.
    if (!String(endpoint).includes("quick-start")) throw new Error("No server here");
    meanwhile();
    return session("new");
  });
  contextRegistry.register({ type: "file", appId: "files", renderPane: () => null });
  startDraftSessionForSpace("w", true);
});
// The stores live as long as their modules do, so without this a session or a text of one test
// would still stand there in the next.
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

const sendFirst = async () => {
  changeComposer(DRAFT, { text: "Hello" });
  await submitComposerMessage(DRAFT, null, (turn) => sendTurn(PLACE, turn));
};

test("a new task's tabs, and what was written after its first message, go along into its conversation", async () => {
  useSpaceContextTabsStore.getState().openResourceTab(DRAFT, { type: "file", id: "a.txt" });
  // This replaces "Hello" in the draft while that message is on its way. The turn was put together
  // before, so "Hello" is still what gets sent.
  meanwhile = () => changeComposer(DRAFT, { text: "And then" });
  await sendFirst();
  expect(shown()).toBe("new");
  expect([tabScope(SCOPE).order, tabScope(DRAFT).order]).toEqual([["file:a.txt"], []]);
  expect([composerContent(SCOPE).text, composerContent(DRAFT).text]).toEqual(["And then", ""]);
  expect(useChatStore.getState().messagesBySessionId.new).toMatchObject([{ content: "Hello" }]);
});

test("a form that asks for a skill which is switched off isn't sent, and stays", async () => {
  // "Hello" itself names no skill. The switched-off one is found in the form's `promptTemplate`,
  // whose first word "/report" equals this token.
  useSlashCommandStore.setState({ skills: [{ token: "/report", label: "Report", isOff: true }] } as never);
  registerComposerPreset({
    id: "report",
    labelKey: "Report",
    promptTemplate: "/report Write it",
    variables: [],
  } as never);
  addPreset(DRAFT, { presetId: "report" });
  await sendFirst();
  expect(composerContent(DRAFT)).toMatchObject({ text: "Hello", preset: { presetId: "report" } });
  // The `true` replaces the whole state. Merging an empty object would leave `skills` in place for
  // the tests that follow.
  useSlashCommandStore.setState({}, true);
});

test("whoever writes after the end of a task's run is led back to the task, and keeps their words", async () => {
  const over = { ...session("run"), run_state: { status: "completed" }, task_run: { task_id: "t" } };
  useChatStore.getState().upsertSessionInSpace("w", over as ChatSession);
  const scopeKey = conversationScopeKey("run");
  changeComposer(scopeKey, { text: "Make it shorter" });
  // Here the session is known, so no conversation is made and `sendTurn` goes straight on to
  // `sendMessage`.
  const place = { ...PLACE, sessionId: "run", scopeKey };
  await submitComposerMessage(scopeKey, "run", (turn) => sendTurn(place, turn));
  expect(composerContent(scopeKey).text).toBe("Make it shorter");
  // Undefined, not an empty list: no message was even put down for this session.
  expect(useChatStore.getState().messagesBySessionId["run"]).toBeUndefined();
});

test("what stands in the conversation already stays when the new task's words come", async () => {
  meanwhile = () => {
    changeComposer(SCOPE, { text: "Written in another window" });
    changeComposer(DRAFT, { text: "And then" });
  };
  await sendFirst();
  // `[^]` also matches line breaks, which a dot would not. So the order of the two texts is fixed,
  // but not what stands between them.
  expect(composerContent(SCOPE).text).toMatch(/Written in another window[^]*And then/);
});

test("whoever begins another task meanwhile keeps there what they put into it", async () => {
  useSpaceListStore.setState({ selectSpaceBySpaceId: () => true });
  const file = { id: "f", filename: "next.txt", fileId: "f1" } as ChatAttachment;
  meanwhile = () => {
    openDraftConversation("w");
    // The updater adds to whatever text stands there and keeps the other fields, instead of
    // starting afresh. In the end the draft must hold "Next" alone, without "Hello" and without
    // the space before it.
    changeComposer(DRAFT, ({ text, ...content }) => ({
      ...content,
      text: `${text} Next`,
      attachments: [file],
    }));
  };
  await sendFirst();
  expect(composerContent(SCOPE)).toMatchObject({ text: "", attachments: [] });
  // `attempt` must be null here: the attempt belongs to the message that went off, not to what is
  // written for the next task.
  expect(composerContent(DRAFT)).toMatchObject({ text: "Next", attachments: [file], attempt: null });
  expect(useChatStore.getState().messagesBySessionId.new).toMatchObject([{ content: "Hello" }]);
});

test("whoever has opened another conversation meanwhile stays there", async () => {
  useChatStore.getState().upsertSessionInSpace("w", session("other"));
  // This sets a current session for the space before "new" arrives, so `ensureSessionForSend`
  // finds one and doesn't switch. The message goes to "new" all the same.
  meanwhile = () => showSession("w", "other");
  await sendFirst();
  expect(shown()).toBe("other");
  expect(useChatStore.getState().messagesBySessionId.new).toMatchObject([{ content: "Hello" }]);
});
