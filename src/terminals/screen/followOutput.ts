import type { IMarker, Terminal } from "@xterm/xterm";

/** How long a pause in a program's output is before it is read out: programs print in pieces. */
const PAUSE_MS = 300;
/** How many lines of a flood are read out: its end is enough. */
const MOST_LINES = 20;
/** Keys that change the line: Tab completes it, the arrows bring back earlier ones. */
const CHANGE_LINE = ["\t", "\x1B[A", "\x1B[B", "\x1BOA", "\x1BOB"];

/**
 * Tells in words what comes onto the screen, which itself is drawn: the lines below a command, a question that waits, and
 * the line that a key has brought back. What the person types isn't repeated.
 */
export function followOutput(terminal: Terminal, tell: (words: string, isCut: boolean) => void): () => void {
  /** The place up to which all was read out. What stands there at first has been said long ago. */
  let told: IMarker | undefined;
  /** What was typed in the line with the caret. */
  let typed: "nothing" | "words" | "command" | "change" = "nothing";
  let prompt = "";
  let timer: ReturnType<typeof setTimeout> | undefined;

  function read() {
    const buffer = terminal.buffer.active;
    const end = buffer.baseY + buffer.cursorY;
    const lineAt = (at: number) => buffer.getLine(at)?.translateToString(true) ?? "";
    // the line of the command itself is known; one that has scrolled away for good has no place any more
    const start = told ? Math.max(0, told.line + (typed === "command" ? 1 : 0)) : end;
    const lines: string[] = [];
    for (let at = Math.max(start, end - MOST_LINES); at < end; at++) lines.push(lineAt(at));
    const current = lineAt(end);
    if (typed === "change") lines.push(current.startsWith(prompt) ? current.slice(prompt.length) : current);
    else if (typed !== "words" && current && current !== prompt) lines.push((prompt = current));
    if (typed === "command") typed = "nothing";
    told?.dispose();
    told = terminal.registerMarker();
    const words = lines.filter((line) => line.trim()).join("\n");
    // a program that fills the whole screen draws, and says nothing
    if (words && buffer.type === "normal") tell(words, end - start > MOST_LINES);
  }

  const listeners = [
    terminal.onData((data) => {
      typed = data.endsWith("\r") ? "command" : CHANGE_LINE.includes(data) ? "change" : "words";
    }),
    terminal.onWriteParsed(() => {
      clearTimeout(timer);
      timer = setTimeout(read, PAUSE_MS);
    }),
  ];
  return () => {
    clearTimeout(timer);
    told?.dispose();
    for (const listener of listeners) listener.dispose();
  };
}
