import { beforeEach, expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { runResetActions } from "#src/services/resets.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { overrideRun } from "./runState.ts";
import { useChatStore } from "./useChatStore.ts";

const session = (id: string, organization_id: string, last_message_at: string): ChatSession => ({
  id,
  title: id,
  title_is_default: false,
  status: "active",
  is_pinned: false,
  organization_id,
  space_id: "space",
  created_at: last_message_at,
  last_message_at,
});

beforeEach(() => useChatStore.setState(useChatStore.getInitialState(), true));

test("the foreground's list is the space's own, whichever way a session in it changes", () => {
  const { setSessionPages, updateSessionInCaches, upsertSessionInSpace } = useChatStore.getState();
  const listed = [session("old", "o", "2027-01-01"), session("older", "o", "2026-01-01")];
  setSessionPages({ space: { sessions: listed, hasMore: false } });
  const comeTo = (id: string) => useSpaceStore.setState({ selectedSpace: { id } as SpaceRecord });
  comeTo("space");
  updateSessionInCaches("older", { title: "Renamed", last_message_at: "2027-01-02" });
  upsertSessionInSpace("space", session("new", "o", "2027-01-03"));

  const { sessions, sessionsBySpaceId } = useChatStore.getState();
  expect(sessions).toBe(sessionsBySpaceId.space);
  expect(sessions.map(({ title }) => title)).toEqual(["new", "Renamed", "old"]);
  comeTo("another");
  expect(useChatStore.getState().sessions).toEqual([]);
});

test("a lost organisation leaves neither sessions nor messages nor questions behind, and no agent at work", async () => {
  const abortRun = vi.fn(async () => ({ localHit: true }));
  vi.stubGlobal("Norvane", { agentEngine: { abortRun } });
  for (const id of ["a", "b"]) overrideRun(id, { runId: `run ${id}`, busy: true, queuedRunIds: [] });
  const store = useChatStore.getState();
  const page = (one: ChatSession) => ({ sessions: [one], hasMore: false });
  const lost = page(session("a", "lost-team", "2027-01-01"));
  store.setSessionPages({ lost, kept: page(session("b", "my-team", "2027-01-01")) });
  store.setCurrentSessionForSpace("lost", "a", true);
  for (const id of ["a", "b"])
    store.setSessionMessages(id, [{ id, role: "user", created_at: "", content: id }]);

  await runResetActions("organizationLost", "lost-team");
  expect(abortRun.mock.calls).toEqual([["a", { entirely: true }]]);

  const after = useChatStore.getState();
  expect(after.currentSessionId).toBeNull();
  expect(after.sessions).toEqual([]);
  expect(Object.keys(after.sessionsBySpaceId)).toEqual(["kept"]);
  expect(Object.keys(after.messagesBySessionId)).toEqual(["b"]);
});

test("a new window begins at the conversation that was opened last, while the lists still change", async () => {
  useChatStore.getState().setCurrentSessionForSpace("space", "opened", true);
  sessionStorage.clear();
  vi.resetModules();
  const { useChatStore: ofNewWindow } = await import("./useChatStore.ts");
  expect(ofNewWindow.getState().currentSessionIdBySpaceId).toEqual({ space: "opened" });
});
