import type { TerminalSnapshot } from "#protocol/host/pty.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { traceWorkspaceEvent } from "#src/shell/trace.ts";
import {
  getTerminalEntry,
  isTerminalSnapshotDirty,
  listCachedTerminalSessions,
} from "../screen/terminalCache.ts";
import { useTerminalSessionsStore } from "./useTerminalSessionsStore.ts";

/** Keeps what the terminals show with the host, so that it shows again after a restart. */

const SAVE_INTERVAL_MS = 15_000;
/** What a closing window has time for. */
const SAVED_AT_UNLOAD = 5;
const SCROLLBACK_LINES = 2_000;
/** Begins the screen of a program that has one of its own, such as an editor. */
const OWN_SCREEN = "\x1b[?1049h";
/** Where the window is never idle. */
const LONGEST_WAIT_MS = 1_000;

const log = createLogger("SnapshotManager");
let timer: ReturnType<typeof setInterval> | undefined;

export function initSnapshotManager(): void {
  if (timer) return;
  timer = setInterval(() => void saveTerminalSnapshots(), SAVE_INTERVAL_MS);
  window.addEventListener("beforeunload", saveLast);
}

export function destroySnapshotManager(): void {
  clearInterval(timer);
  timer = undefined;
  window.removeEventListener("beforeunload", saveLast);
}

export async function saveTerminalSnapshots(): Promise<void> {
  const save = norvane()?.pty?.snapshotSave;
  if (!save) return;
  const snapshots: TerminalSnapshot[] = [];
  for (const sessionId of changedTerminals()) {
    // a full one takes longer than a frame: many at once would hold up whoever types
    await whenIdle();
    const snapshot = serializeTerminalSnapshot(sessionId);
    if (snapshot) snapshots.push(snapshot);
  }
  if (snapshots.length === 0) return;
  traceWorkspaceEvent("terminalSnapshots:save", {
    count: snapshots.length,
    sessions: snapshots.map(({ sessionId, cwd, cols, rows, scrollbackLines }) => ({
      sessionId,
      cwd,
      cols,
      rows,
      scrollbackLines,
    })),
  });
  try {
    await save(snapshots);
  } catch (error) {
    log.warn("保存快照失败:", error);
    for (const { sessionId } of snapshots) setDirty(sessionId, true);
  }
}

/** The host has whatever came later: this is only for the case that it ends, too. */
function saveLast(): void {
  const save = norvane()?.pty?.snapshotSaveSync;
  const snapshots = save ? collectLastSnapshots() : [];
  if (!save || snapshots.length === 0) return;
  traceWorkspaceEvent("terminalSnapshots:beforeunloadSaveSync", {
    savedCount: snapshots.length,
    sessionIds: snapshots.map(({ sessionId }) => sessionId),
  });
  save(snapshots);
  // the window may stay
  for (const { sessionId } of snapshots) setDirty(sessionId, true);
}

const changedTerminals = () => listCachedTerminalSessions().filter(isTerminalSnapshotDirty);

const whenIdle = () =>
  new Promise<unknown>((resolve) => requestIdleCallback(resolve, { timeout: LONGEST_WAIT_MS }));

/** Snapshots of the terminals that show something new, those with the newest output first. */
function collectLastSnapshots(): TerminalSnapshot[] {
  const snapshots: TerminalSnapshot[] = [];
  for (const sessionId of changedTerminals().toSorted((one, other) => newest(other) - newest(one))) {
    const snapshot = snapshots.length < SAVED_AT_UNLOAD ? serializeTerminalSnapshot(sessionId) : undefined;
    if (snapshot) snapshots.push(snapshot);
  }
  return snapshots;
}

const newest = (sessionId: string) => getTerminalEntry(sessionId)?.lastOutputAt ?? 0;

/** What a terminal shows, to be kept; nothing of one that shows nothing yet. */
function serializeTerminalSnapshot(sessionId: string): TerminalSnapshot | undefined {
  const entry = getTerminalEntry(sessionId);
  const position = entry?.connection.drawn();
  if (!entry || position === undefined) return undefined;
  try {
    const ansiOutput = entry.serializeAddon
      .serialize({ scrollback: SCROLLBACK_LINES })
      // else an editor would get the colour in which it wrote last, and the shell below would keep it
      .replace(OWN_SCREEN, `\x1b[0m${OWN_SCREEN}`);
    if (!ansiOutput.trim()) return undefined;
    setDirty(sessionId, false);
    const { cols, rows } = entry.terminal;
    const cwd = useTerminalSessionsStore.getState().getSessionEntry(sessionId)?.session.cwd ?? "";
    return {
      sessionId,
      ansiOutput,
      cwd,
      cols,
      rows,
      scrollbackLines: SCROLLBACK_LINES,
      capturedAt: Date.now(),
      position,
    };
  } catch (error) {
    log.warn("序列化终端快照失败:", sessionId, error);
    return undefined;
  }
}

function setDirty(sessionId: string, isDirty: boolean): void {
  const entry = getTerminalEntry(sessionId);
  if (entry) entry.dirtyForSnapshot = isDirty;
}

interface FinishedCommand {
  sessionId: string;
  command: string;
  stdout: string;
  stderr: string;
  cwd: string;
}

/** What an agent's command has printed, for a terminal that the host no longer knows. */
export async function saveAgentCommandSnapshot(finished: FinishedCommand): Promise<void> {
  const { sessionId, command, stdout, stderr, cwd } = finished;
  const { has, snapshotSave } = norvane()?.pty ?? {};
  if (!sessionId.startsWith("agent-") || !snapshotSave) return;
  const known = await has?.(sessionId).catch(() => undefined);
  const parts = [command && `$ ${command}`, stdout, stderr].filter((part) => part.trim());
  if (known?.exists || parts.length === 0) return;
  const ansiOutput = parts.map((part) => `${part.trimEnd().replace(/\r?\n/g, "\r\n")}\r\n`).join("");
  const size = { cols: 120, rows: 30, scrollbackLines: SCROLLBACK_LINES };
  await snapshotSave([{ sessionId, ansiOutput, cwd, ...size, capturedAt: Date.now() }]).catch(
    () => undefined,
  );
}
