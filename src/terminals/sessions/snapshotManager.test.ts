/*
 * Puts minimal terminals into the real cache and checks which of them the snapshot code hands to a
 * faked host. Taking a snapshot clears a terminal's dirty mark, and a failed or closing save sets
 * it again; the tests see this through what the next save contains. Cache entries outlive a test,
 * so each setup replaces them with dirty ones.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { TerminalSnapshot } from "#protocol/host/pty.ts";
import { getTerminalEntry, setTerminalEntry, type TerminalCacheEntry } from "../screen/terminalCache.ts";
import {
  destroySnapshotManager,
  initSnapshotManager,
  saveAgentCommandSnapshot,
  saveTerminalSnapshots,
} from "./snapshotManager.ts";

const save = vi.fn(async (_snapshots: readonly TerminalSnapshot[]) => undefined);
const saveSync = vi.fn((_snapshots: readonly TerminalSnapshot[]) => undefined);
const savedIds = (call: typeof save | typeof saveSync) =>
  call.mock.lastCall?.[0].map(({ sessionId }) => sessionId);

beforeEach(() => {
  save.mockReset();
  saveSync.mockReset();
  const has = async (id: string) => ({ exists: id === "agent-s-live" });
  vi.stubGlobal("Norvane", { pty: { snapshotSave: save, snapshotSaveSync: saveSync, has } });
  vi.stubGlobal("requestIdleCallback", (run: () => void) => setTimeout(run));
  for (let at = 1; at <= 7; at++) addTerminal(`t${at}`, at, `text ${at}`);
  // Has the newest output but only white space, so it yields no snapshot and takes none of the
  // five places.
  addTerminal("blank", 99, " \r\n ");
});

function addTerminal(id: string, lastOutputAt: number, printed: string) {
  setTerminalEntry(id, {
    terminal: { cols: 80, rows: 24 },
    serializeAddon: { serialize: () => printed },
    connection: { drawn: () => 10 },
    dirtyForSnapshot: true,
    lastOutputAt,
  } as unknown as TerminalCacheEntry);
}

test("only what is new is kept, and what could not be kept is tried again", async () => {
  save.mockRejectedValueOnce(new Error("full"));
  await saveTerminalSnapshots();
  // The rejected save has marked all seven dirty again.
  await saveTerminalSnapshots();
  expect(savedIds(save)).toHaveLength(7);
  await saveTerminalSnapshots();
  expect(save).toHaveBeenCalledTimes(2);
  expect(getTerminalEntry("blank")?.dirtyForSnapshot).toBe(true);
});

test("a closing window keeps the five terminals with the newest output, and loses none if it stays", async () => {
  initSnapshotManager();
  // A second start does nothing while the timer runs.
  initSnapshotManager();
  window.dispatchEvent(new Event("beforeunload"));
  destroySnapshotManager();
  window.dispatchEvent(new Event("beforeunload"));
  expect(saveSync).toHaveBeenCalledOnce();
  expect(savedIds(saveSync)).toEqual(["t7", "t6", "t5", "t4", "t3"]);
  // The five saved while closing are dirty again, and t1 and t2 still are, which makes seven.
  await saveTerminalSnapshots();
  expect(savedIds(save)).toHaveLength(7);
});

test("an agent's command that the host has forgotten is kept as it was printed", async () => {
  const about = { command: "make", stdout: "a\nb", stderr: "", cwd: "/" };
  // The host still knows the first, and the second has no agent prefix.
  for (const sessionId of ["agent-s-live", "t1"]) await saveAgentCommandSnapshot({ ...about, sessionId });
  expect(save).not.toHaveBeenCalled();
  await saveAgentCommandSnapshot({ ...about, sessionId: "agent-s-gone" });
  expect(save.mock.lastCall?.[0]).toMatchObject([{ ansiOutput: "$ make\r\na\r\nb\r\n" }]);
});
