import { afterEach, expect, test } from "vitest";
import { type LoweredLimits, withLowered } from "#protocol/agent/loweredLimits.ts";
import { APPROVAL_MODES, type ApprovalMode } from "#protocol/agent/operations.ts";
import type { ChatSession } from "#protocol/api/chat.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { effectiveMode } from "./approvalLimits.ts";
import {
  chosenMode,
  chooseNewTaskMode,
  copyApprovalMode,
  handApprovalModeOver,
  setConversationApprovalMode,
  takeHostMode,
  useApprovalModeStore,
} from "./useApprovalModeStore.ts";
import { useChatStore } from "./useChatStore.ts";

const KEY = "norvane-approval-modes";
const modeOf = (sessionId: string | null) => chosenMode(useApprovalModeStore.getState(), sessionId);
const hostAnswers = (answer: object) => {
  window.Norvane = { agentEngine: { notifyApprovalModeChanged: async () => answer } } as never;
};

afterEach(async () => {
  delete window.Norvane;
  await runAllResetActions("logout");
});

test("a mode shows only once the host has taken it", async () => {
  hostAnswers({ success: true, applied: true });
  expect(await setConversationApprovalMode("s", "auto")).toBe(true);
  for (const answer of [{ success: false }, { success: true, applied: false }, { success: true }]) {
    hostAnswers(answer);
    expect(await setConversationApprovalMode("s", "always_ask")).toBe(false);
  }
  expect([modeOf("s"), modeOf("another")]).toEqual(["auto", "always_ask"]);
});

test("a new task hands its mode to its conversation; after full access the next one does what it did before", () => {
  for (const before of ["auto", "always_ask"] as const) {
    chooseNewTaskMode(before);
    chooseNewTaskMode("full_access");
    handApprovalModeOver("first", "full_access");
    handApprovalModeOver("second", "full_access");
    expect([modeOf("first"), modeOf("second"), modeOf(null)]).toEqual(["full_access", before, before]);
  }
});

test("a fork is as free as its conversation, but never has full access", async () => {
  hostAnswers({ success: true, applied: true });
  for (const mode of APPROVAL_MODES) {
    await setConversationApprovalMode("s", mode);
    copyApprovalMode("s", `fork, ${mode}`);
  }
  expect(APPROVAL_MODES.map((mode) => modeOf(`fork, ${mode}`))).toEqual(["always_ask", "auto", "always_ask"]);
});

test("a conversation that another window has bound is bound here, too, and its new task frees none here", async () => {
  hostAnswers({ success: true, applied: true });
  await setConversationApprovalMode("s", "full_access");
  const newValue = JSON.stringify({
    state: { bySessionId: { t: "anything" }, nextTask: "auto" },
    version: 1,
  });
  localStorage.setItem(KEY, newValue);
  window.dispatchEvent(new StorageEvent("storage", { key: KEY, newValue }));
  expect([modeOf("s"), modeOf("t"), modeOf(null)]).toEqual(["always_ask", "always_ask", "always_ask"]);
});

test("a limit that was lowered has bound its conversations, and a freer one frees none of them", async () => {
  hostAnswers({ success: true, applied: true });
  const session = { id: "s", space_id: "w", workspace_id: "w", status: "active" } as ChatSession;
  useChatStore.getState().upsertSessionInSpace("w", session);
  let lowered: LoweredLimits = {};
  const setLimit = (from: ApprovalMode, to: ApprovalMode) => {
    lowered = withLowered(lowered, from, to);
    useSpaceStore.setState({ spaces: [{ id: "w", approval_lowered: lowered } as SpaceRecord] });
  };
  const seen = [];
  setLimit("full_access", "full_access");
  await setConversationApprovalMode("s", "full_access");
  for (const [from, to] of [
    ["full_access", "auto"],
    ["auto", "full_access"],
    ["full_access", "always_ask"],
    ["always_ask", "full_access"],
  ] as const) {
    setLimit(from, to);
    seen.push(modeOf("s"));
  }
  expect(seen).toEqual(["auto", "auto", "always_ask", "always_ask"]);
  // a host that was away remembers what was chosen before
  takeHostMode("s", "full_access");
  expect(modeOf("s")).toBe("always_ask");
  await setConversationApprovalMode("s", "auto");
  expect(modeOf("s")).toBe("auto");
  chooseNewTaskMode("full_access");
  handApprovalModeOver("t", "always_ask");
  expect(modeOf("t")).toBe("always_ask");
});

test("workspace and organisation bind every mode", () => {
  const modes = (grant: ApprovalMode, isFree: boolean) =>
    APPROVAL_MODES.map((mode) => effectiveMode(mode, { grant, isFree }));
  expect(modes("auto", true)).toEqual(["always_ask", "auto", "auto"]);
  expect(modes("full_access", true)).toEqual([...APPROVAL_MODES]);
  expect(modes("full_access", false)).toEqual(["always_ask", "always_ask", "always_ask"]);
});
