import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { getTerminalEntry } from "./terminalCache.ts";

/** How much a program's input takes at once. */
const SEGMENT_LENGTH = 4_000;
const SEGMENT_DELAY_MS = 5;

const log = createLogger("TerminalSession");

/** Types the text, marked as pasted where the program asks for it: a shell then waits for Enter. */
export async function pasteToTerminal(sessionId: string, text: string): Promise<void> {
  const isMarked = getTerminalEntry(sessionId)?.terminal.modes.bracketedPasteMode === true;
  await writePasteSegments(sessionId, pasteSegments(text, isMarked));
}

/**
 * The pieces to type. Of control characters only tabs and line ends stay: a copied end mark would else let the shell run
 * what follows it.
 */
export function pasteSegments(text: string, isMarked: boolean): string[] {
  const plain = text.replace(/\r?\n/g, "\r").replace(/[^\P{Cc}\t\r]/gu, "");
  const typed = isMarked ? `\x1b[200~${plain}\x1b[201~` : plain;
  const segments: string[] = [];
  for (let at = 0; at < typed.length;) {
    const isWithinLetter = /[\uD800-\uDBFF]/.test(typed[at + SEGMENT_LENGTH - 1] ?? "");
    const end = at + SEGMENT_LENGTH - (isWithinLetter ? 1 : 0);
    segments.push(typed.slice(at, end));
    at = end;
  }
  return segments;
}

/** Writes a pasted text piece by piece. Ends when the terminal is closed, or takes no more. */
async function writePasteSegments(sessionId: string, segments: readonly string[]): Promise<void> {
  const { write } = norvane()?.pty ?? {};
  if (!write) return log.warn("pasteToTerminal: PTY bridge 不可用", sessionId);
  for (const [segmentIndex, segment] of segments.entries()) {
    if (segmentIndex > 0) await new Promise((resolve) => setTimeout(resolve, SEGMENT_DELAY_MS));
    if (!getTerminalEntry(sessionId))
      return log.debug("writePasteSegments: session 已销毁，中止粘贴", { sessionId, segmentIndex });
    try {
      const { success } = await write(sessionId, segment);
      if (!success) return log.warn("pasteToTerminal: PTY 写入失败", { sessionId, segmentIndex });
    } catch (error) {
      return log.warn("pasteToTerminal: PTY 写入异常", { sessionId, segmentIndex, error });
    }
  }
}

/** Quotes a path as the person's shell reads it. */
export function quoteShellPath(path: string, isWindows = norvane()?.getPlatform?.() === "win32"): string {
  if (/^[\w@%+=:,./-]+$/.test(path)) return path;
  if (isWindows) return `'${path.replaceAll("'", "''")}'`;
  if (path.isWellFormed()) return `'${path.replaceAll("'", "'\\''")}'`;
  // bytes of a name that are no text can't be typed
  const byCode = (byte: string) => `\\x${(byte.charCodeAt(0) & 0xff).toString(16)}`;
  return `$'${path.replace(/[\\']/g, "\\$&").replace(/[\udc80-\udcff]/gu, byCode)}'`;
}

export const quoteShellPaths = (paths: readonly string[]) =>
  paths.map((path) => quoteShellPath(path)).join(" ");
