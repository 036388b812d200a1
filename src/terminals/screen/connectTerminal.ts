import type { Terminal } from "@xterm/xterm";
import type { TerminalAttached, TerminalOutput, TerminalSize } from "#protocol/host/pty.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";

/**
 * How long a piece of output is. After each the screen reads the clock, and lets a frame pass once it has drawn for 12
 * ms.
 */
const PIECE_LENGTH = 4 * 1024;
/** The host hears of what was drawn in steps: it only needs to know roughly. */
const TOLD_LENGTH = 16 * 1024;
const RETRY_MS = 1_000;

const log = createLogger("TerminalSession");

export interface TerminalConnectionOptions {
  sessionId: string;
  terminal: Terminal;
  /** Where a new shell begins, and for which workspace. */
  place(): { cwd?: string | undefined; spaceId?: string | undefined };
  /** Gives the screen the size of its pane, and says so by `tellSize`. */
  fit(): void;
  onOutput(): void;
  /** A new shell has begun below what an earlier one has printed. */
  onRestored(): void;
}

/**
 * Between a screen and its terminal, which belongs to the host. The screen draws what comes, says how far it is, and asks
 * for whatever it has missed: after a reload, out of sight, or when the host was started anew.
 */
export function connectTerminal(options: TerminalConnectionOptions) {
  const { sessionId, terminal, place, fit, onOutput, onRestored } = options;
  /** The end of what has come, and of what the screen shows. */
  let received: number | undefined;
  let drawn: number | undefined;
  let told = 0;
  /** Output that comes while the host still answers. */
  let early: TerminalOutput[] = [];
  let attaching: Promise<TerminalAttached | undefined> | undefined;
  let isReplaying = false;
  let isReadOnly = false;
  let isInUse = false;
  let isExitShown = false;
  let isClosed = false;

  const pty = () => norvane()?.pty ?? {};
  const size = (): TerminalSize => ({ cols: terminal.cols, rows: terminal.rows });

  function hasDrawn(position: number | undefined) {
    if (position === undefined || isClosed) return;
    drawn = position;
    if (position - told < TOLD_LENGTH) return;
    told = position;
    void pty().taken?.(sessionId, position);
  }

  function show(text: string, position?: number) {
    onOutput();
    drawInPieces(text, () => hasDrawn(position));
  }

  function drawInPieces(text: string, done: () => void) {
    for (let at = 0; at < text.length; at += PIECE_LENGTH) terminal.write(text.slice(at, at + PIECE_LENGTH));
    terminal.write("", done);
  }

  function receive({ data, position }: TerminalOutput) {
    if (attaching) return void early.push({ sessionId, data, position });
    if (received === undefined || position <= received) return;
    if (position - data.length !== received) return void attach();
    received = position;
    show(data, position);
  }

  function showExit(exitCode: number) {
    if (isExitShown) return;
    isExitShown = true;
    const words = i18n.t("terminal:status.processExited", "进程已退出，退出码: {{code}}", { code: exitCode });
    show(`\r\n\x1b[90m[${words}]\x1b[0m\r\n`);
  }

  /** Connects to the terminal, once at a time: two would draw everything twice. */
  function attach(isRestart = false): Promise<TerminalAttached | undefined> {
    attaching ??= ask(isRestart)
      .catch((error) => {
        log.error("attach:", sessionId, error);
        return undefined;
      })
      .finally(() => {
        attaching = undefined;
        const missed = early;
        early = [];
        for (const output of missed) receive(output);
      });
    return attaching;
  }

  async function ask(isRestart: boolean): Promise<TerminalAttached | undefined> {
    const { attach: ask } = pty();
    const { cwd, spaceId } = place();
    const answer = await ask?.({
      sessionId,
      ...size(),
      ...(cwd && { cwd }),
      ...(spaceId && { spaceId }),
      ...(received !== undefined && { position: received }),
      ...(isRestart && { isRestart }),
      // after the host's restart all windows come back at once
      ...(!document.hasFocus() && { isBehind: true }),
    });
    if (isClosed) return undefined;
    if (!answer?.success) {
      // after its restart the host may hear in a moment who is signed in
      if (answer?.code === "SIGNED_OUT") setTimeout(() => isClosed || void attach(isRestart), RETRY_MS);
      else tellFailure(answer?.code, answer?.error);
      return undefined;
    }
    isReadOnly = answer.isReadOnly;
    isInUse = !answer.isUsedElsewhere;
    if (answer.isRunning) isExitShown = false;
    if (!answer.isContinued) await begin(answer);
    if (!isInUse) terminal.resize(answer.cols, answer.rows);
    received = answer.position;
    await replay(answer.output, answer.position);
    if (answer.isNew && !isRestart && (answer.snapshot || answer.output)) onRestored();
    if (answer.missingCwd) {
      const words = i18n.t("terminal:errors.missingFolder", {
        folder: answer.missingCwd,
        defaultValue: "找不到文件夹 {{folder}}，已在主目录中打开。",
      });
      show(`\x1b[90m[${words}]\x1b[0m\r\n`);
    }
    // a snapshot up to the end has the line about it
    if (answer.exitCode !== undefined && !(answer.snapshot && !answer.output)) showExit(answer.exitCode);
    return answer;
  }

  /** Whatever the screen shows is older than what the host still has. */
  async function begin({ snapshot }: TerminalAttached) {
    if (received !== undefined) {
      // what still waits to be drawn would come after it
      await new Promise<void>((resolve) => terminal.write("", resolve));
      terminal.reset();
    }
    if (!snapshot) return;
    const own = size();
    terminal.resize(snapshot.cols, snapshot.rows);
    await replay(snapshot.ansiOutput);
    terminal.resize(own.cols, own.rows);
  }

  /** Old output asks the terminal its questions again, and no program waits for the answers any more. */
  function replay(text: string, position?: number): Promise<void> {
    if (!text) return Promise.resolve();
    isReplaying = true;
    onOutput();
    return new Promise((resolve) =>
      drawInPieces(text, () => {
        isReplaying = false;
        hasDrawn(position);
        resolve();
      }),
    );
  }

  function tellFailure(code: string | undefined, error = "") {
    const words =
      code === "PTY_UNAVAILABLE" || !pty().attach
        ? i18n.t("terminal:errors.ptyUnavailable", "PTY API 不可用")
        : i18n.t("terminal:errors.createSessionFailed", "[错误] 无法创建终端会话");
    log.error(words, sessionId, error);
    show(`\x1b[31m${words}\x1b[0m\r\n`);
  }

  /** Gives the terminal this window's size, as the person is here, also when another window gave it one. */
  function claim() {
    if (received === undefined) return;
    isInUse = true;
    fit();
  }

  function tellSize() {
    void pty().resize?.(sessionId, terminal.cols, terminal.rows);
  }

  function write(data: string) {
    if (isReplaying || isReadOnly || isClosed) return;
    // typed while the shell begins
    if (attaching && received === undefined) return void attaching.then(() => write(data));
    // the other window answers what programs ask
    if (!isInUse && !document.hasFocus()) return;
    if (!isInUse) claim();
    void pty().write?.(sessionId, data);
  }

  const followSight = () => {
    if (received === undefined) return;
    if (!document.hidden) return void attach();
    void pty().detach?.(sessionId);
  };
  document.addEventListener("visibilitychange", followSight);

  const ofThis =
    <Event extends { sessionId: string }>(listener: (event: Event) => void) =>
    (event: Event) => {
      if (event.sessionId === sessionId) listener(event);
    };
  const typed = terminal.onData(write);
  const subscriptions: (Unsubscribe | undefined)[] = [
    pty().onOutput?.(ofThis(receive)),
    pty().onExit?.(ofThis(({ exitCode }) => showExit(exitCode))),
    pty().onUsedElsewhere?.(
      ofThis(({ cols, rows }) => {
        isInUse = false;
        terminal.resize(cols, rows);
      }),
    ),
    norvane()?.system?.onHostBack?.(({ isNew }) => {
      if (received !== undefined && !document.hidden) void attach();
      else if (isNew) isInUse = false;
    }),
    () => document.removeEventListener("visibilitychange", followSight),
    () => typed.dispose(),
  ];

  return {
    attach,
    write,
    claim,
    tellSize,
    isAttached: () => received !== undefined,
    /** Whether another window says how large the terminal is. */
    isUsedElsewhere: () => received !== undefined && !isInUse,
    isReadOnly: () => isReadOnly,
    /** Whether somebody can type there, and a shell reads it. */
    takesKeys: () => !isReadOnly && !isExitShown,
    /** Up to where the screen shows the output. */
    drawn: () => drawn,
    close() {
      isClosed = true;
      for (const end of subscriptions) end?.();
      void pty().detach?.(sessionId);
    },
  };
}

export type TerminalConnection = ReturnType<typeof connectTerminal>;
