import "@xterm/xterm/css/xterm.css";
import "./terminal.css";
import { FitAddon } from "@xterm/addon-fit";
import { SearchAddon } from "@xterm/addon-search";
import { SerializeAddon } from "@xterm/addon-serialize";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { Terminal } from "@xterm/xterm";
import type { TerminalSize } from "#protocol/host/pty.ts";
import { createLogger } from "#src/services/log.ts";
import { traceWorkspaceEvent } from "#src/shell/trace.ts";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { isForWindow } from "../pane/terminalKeys.ts";
import { useTerminalSessionsStore } from "../sessions/useTerminalSessionsStore.ts";
import { blinkCaret } from "./blinkCaret.ts";
import { connectTerminal } from "./connectTerminal.ts";
import {
  getTerminalEntry,
  setTerminalAtBottom,
  setTerminalEntry,
  type TerminalCacheEntry,
  type TerminalSurroundings,
} from "./terminalCache.ts";
import { createLinkProvider } from "./linkProvider.ts";
import { buildTerminalTheme, onThemeChange, terminalFontSize } from "./terminalTheme.ts";

/** Smaller than that is no room for a program, but a pane on its way. */
const SMALLEST: TerminalSize = { cols: 20, rows: 4 };

const JUST_OPENED_MS = 1_000;

const log = createLogger("TerminalSession");

/** The screen of the session, made at the first look at it. */
function getOrCreateTerminalEntry(sessionId: string): TerminalCacheEntry {
  const known = getTerminalEntry(sessionId);
  if (known) return known;
  log.debug("创建新终端实例:", sessionId);
  traceWorkspaceEvent("terminalCache:create", { sessionId });

  const terminal = new Terminal({
    cursorBlink: true,
    cursorStyle: "block",
    cursorInactiveStyle: "outline",
    fontSize: terminalFontSize(),
    lineHeight: 1.2,
    scrollback: 10_000,
    fontFamily: getComputedStyle(document.documentElement).getPropertyValue("--font-mono"),
    theme: buildTerminalTheme(),
    // programs choose colours for other backgrounds than ours
    minimumContrastRatio: 4.5,
    allowProposedApi: true,
    linkHandler: { activate: (event, address) => openLink(event, address) },
  });
  const [fitAddon, searchAddon, serializeAddon] = [new FitAddon(), new SearchAddon(), new SerializeAddon()];
  for (const addon of [fitAddon, searchAddon, serializeAddon, new Unicode11Addon()])
    terminal.loadAddon(addon);
  // shells count two columns for a picture sign: with one, what follows it is drawn in the wrong place
  terminal.unicode.activeVersion = "11";

  terminal.attachCustomKeyEventHandler(
    // where nobody reads it, Tab leads on to the buttons as everywhere
    (event) => !isForWindow(event) && !(event.key === "Tab" && !connection.takesKeys()),
  );
  terminal.registerLinkProvider(createLinkProvider(terminal, openLink));

  /** Opens a link, only to the web: programs can print any address. */
  function openLink({ ctrlKey, metaKey }: MouseEvent, address: string) {
    if (/^https?:/i.test(address)) entry.openLink?.(address, ctrlKey || metaKey);
  }

  const element = document.createElement("div");
  element.className = "size-full";
  const connection = connectTerminal({
    sessionId,
    terminal,
    place() {
      const { cwd, executionSpaceId } =
        useTerminalSessionsStore.getState().getSessionEntry(sessionId)?.session ?? {};
      return { cwd, spaceId: executionSpaceId };
    },
    // the host has had another size from another window since it last heard of this one
    fit: () => fitTerminal(sessionId, true),
    onRestored: () => entry.onRestored?.(),
    onOutput() {
      entry.dirtyForSnapshot = true;
      entry.lastOutputAt = Date.now();
    },
  });
  // with each frame: a flood scrolls a hundred thousand times a second
  const scrolling = terminal.onRender(() => {
    const { viewportY, baseY } = terminal.buffer.active;
    setTerminalAtBottom(sessionId, viewportY >= baseY);
  });
  const entry: TerminalCacheEntry = {
    terminal,
    fitAddon,
    searchAddon,
    serializeAddon,
    element,
    connection,
    dirtyForSnapshot: false,
    lastOutputAt: 0,
    createdAt: Date.now(),
    cleanup: [
      () => scrolling.dispose(),
      blinkCaret(terminal, element),
      connection.close,
      onThemeChange(() => {
        terminal.options.theme = buildTerminalTheme();
        if (terminal.options.fontSize === terminalFontSize()) return;
        terminal.options.fontSize = terminalFontSize();
        fitTerminal(sessionId);
      }),
    ],
  };
  setTerminalEntry(sessionId, entry);
  return entry;
}

/** Puts the screen into a pane; the function it returns takes it out again, and it goes on working. */
export function showTerminal(sessionId: string, pane: HTMLElement, around: TerminalSurroundings): () => void {
  const entry = getOrCreateTerminalEntry(sessionId);
  const { terminal, element, connection } = entry;
  Object.assign(entry, around);
  pane.append(element);
  if (!terminal.element) terminal.open(element);
  fitTerminal(sessionId);
  if (!connection.isAttached()) {
    const { session } = useTerminalSessionsStore.getState().getSessionEntry(sessionId) ?? {};
    // whoever has opened it types on, and the shell gets that once it is there
    if (session?.source === "user" && Date.now() - session.createdAt < JUST_OPENED_MS) terminal.focus();
    void connection.attach().then((answer) => {
      // somebody has just opened it, and types nowhere else by now; what a start brings back leaves the focus where it is
      if (answer?.isNew && !answer.output && !answer.snapshot && mayTakeFocus()) terminal.focus();
    });
  }
  return () => {
    if (element.parentElement === pane) element.remove();
  };
}

const SMALLEST_PANE_PX = 40;

/** Fills the pane, unless another window says how large the terminal is. */
export function fitTerminal(sessionId: string, isForced = false): void {
  const { terminal, fitAddon, element, connection } = getTerminalEntry(sessionId) ?? {};
  if (!terminal || !element || !fitAddon || connection?.isUsedElsewhere()) return;
  const { clientWidth, clientHeight } = element;
  if (clientWidth < SMALLEST_PANE_PX || clientHeight < SMALLEST_PANE_PX) return;
  if (!fitAddon.proposeDimensions()) ensureCharCellDimensions(terminal);
  const size = fitAddon.proposeDimensions();
  if (!size || size.cols < SMALLEST.cols || size.rows < SMALLEST.rows) return;
  terminal.resize(size.cols, size.rows);
  syncTerminalPtySize(sessionId, isForced);
}

/** Tells the host the size of the screen, if that is news or `isForced`. */
function syncTerminalPtySize(sessionId: string, isForced = false): TerminalSize | undefined {
  const entry = getTerminalEntry(sessionId);
  if (!entry?.connection.isAttached()) return undefined;
  const { cols, rows } = entry.terminal;
  if (cols < SMALLEST.cols || rows < SMALLEST.rows) return undefined;
  const last = entry.lastSyncedPtySize;
  if (!isForced && last?.cols === cols && last.rows === rows) return last;
  entry.lastSyncedPtySize = { cols, rows };
  entry.connection.tellSize();
  return entry.lastSyncedPtySize;
}

/** Opened out of sight, it knows no size of a letter, and another font makes it look again. */
function ensureCharCellDimensions(terminal: Terminal): void {
  const fontSize = terminalFontSize();
  terminal.options.fontSize = fontSize + 1;
  terminal.options.fontSize = fontSize;
}

/** A new shell below what the last one has printed. */
export async function restartTerminalSession(sessionId: string): Promise<void> {
  await getTerminalEntry(sessionId)?.connection.attach(true);
}
