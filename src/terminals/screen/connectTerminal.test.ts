/*
 * Tests the connection between a screen and its terminal against a stubbed host and a fake screen.
 * Each attach records its request and takes the next entry of `answers`, laid over `ATTACHED`, so
 * a test queues an answer before the step that asks for it. The stub keeps the listeners which the
 * connection registers, and tests call them to play the host's events. What the screen draws
 * gathers in `shown`, emptied before each test along with the queue, the requests and the
 * listeners.
 */
import type { Terminal } from "@xterm/xterm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TerminalAttached, TerminalAttachRequest, TerminalOutput } from "#protocol/host/pty.ts";
import type { HostBack } from "#protocol/host/desktop.ts";
import { connectTerminal } from "./connectTerminal.ts";

/**
 * Output is counted from position 100 here, which is why the first two letters printed afterwards
 * carry 102.
 */
const ATTACHED: TerminalAttached = {
  output: "",
  position: 100,
  isContinued: false,
  isNew: true,
  isRunning: true,
  isReadOnly: false,
  cwd: "/",
  cols: 80,
  rows: 24,
};

let answers: Partial<TerminalAttached>[];
let requests: TerminalAttachRequest[];
let listeners: {
  output?: (output: TerminalOutput) => void;
  exit?: (exit: { sessionId: string; exitCode: number }) => void;
  hostBack?: (back: HostBack) => void;
  usedElsewhere?: (size: { sessionId: string; cols: number; rows: number }) => void;
};
let shown: string;
let type: (data: string) => void;
/**
 * Set by `open` and called after each test, so each test has to open a connection.
 */
let close: () => void;
const write = vi.fn(async () => ({ success: true }));
const resize = vi.fn(async () => ({ success: true }));

beforeEach(() => {
  answers = [];
  requests = [];
  listeners = {};
  shown = "";
  vi.stubGlobal("Norvane", {
    pty: {
      attach: async (request: TerminalAttachRequest) => {
        requests.push(request);
        // With the queue empty, `shift` gives undefined and `ATTACHED` is the whole answer.
        return { success: true, ...ATTACHED, ...answers.shift() };
      },
      write,
      taken: vi.fn(),
      detach: vi.fn(),
      resize,
      onOutput: (listener: typeof listeners.output) => void (listeners.output = listener),
      onExit: (listener: typeof listeners.exit) => void (listeners.exit = listener),
      onUsedElsewhere: (listener: typeof listeners.usedElsewhere) =>
        void (listeners.usedElsewhere = listener),
    },
    system: { onHostBack: (listener: typeof listeners.hostBack) => void (listeners.hostBack = listener) },
  });
  // These two mocks are made once for the module, so without clearing, the calls of one test would
  // count in the next.
  write.mockClear();
  resize.mockClear();
});
afterEach(() => {
  // Takes the connection's listener off `document`, which outlives the test; otherwise a later
  // `visibilitychange` would reach this connection too.
  close();
  vi.unstubAllGlobals();
});

/** A screen that asks the shell something whenever it draws a question. */
function open() {
  const terminal = {
    cols: 80,
    rows: 24,
    write(text: string, done?: () => void) {
      shown += text;
      // Input comes in the middle of the write, before `done`, so the connection must still know
      // then that it is replaying.
      if (text.includes("?")) type("answer");
      done?.();
    },
    reset: () => void (shown = ""),
    resize(cols: number, rows: number) {
      Object.assign(terminal, { cols, rows });
    },
    onData(listener: typeof type) {
      type = listener;
      return { dispose: () => undefined };
    },
  } as unknown as Terminal;
  const onRestored = vi.fn();
  const place = () => ({ cwd: "/shop" });
  const connection = connectTerminal({
    sessionId: "t",
    terminal,
    place,
    fit() {
      // Stands for a pane with room for 80 by 24, whatever size another window has set.
      terminal.resize(80, 24);
      connection.tellSize();
    },
    onOutput: () => undefined,
    onRestored,
  });
  close = connection.close;
  return { connection, onRestored, terminal };
}

/**
 * `position` is the end of the piece, not its start: "ab" at 102 covers 100 to 102.
 */
const print = (data: string, position: number) => listeners.output!({ sessionId: "t", data, position });

test("old output asks no questions, what a program prints now does", async () => {
  // Old output comes in two ways, as a snapshot and as what followed it, and both ask here.
  answers = [{ isNew: false, snapshot: { ansiOutput: "old?", cols: 80, rows: 24 }, output: "later?" }];
  const { connection } = open();
  await connection.attach();
  expect(shown).toBe("old?later?");
  expect(write).not.toHaveBeenCalled();
  print("now?", 104);
  await vi.waitFor(() => expect(write).toHaveBeenCalledWith("t", "answer"));
});

test("what somebody types while the shell begins reaches it, in its order", async () => {
  const { connection } = open();
  const attached = connection.attach();
  // Nothing has been received yet, so each letter waits on the same attach promise, whose
  // callbacks run in the order they were added.
  for (const letter of "ls") type(letter);
  expect(write).not.toHaveBeenCalled();
  await attached;
  await vi.waitFor(() =>
    expect(write.mock.calls).toEqual([
      ["t", "l"],
      ["t", "s"],
    ]),
  );
});

test("what comes while the host answers isn't lost, and what was missed is asked for", async () => {
  const { connection } = open();
  const attached = connection.attach();
  // Held back until the answer gives position 100; then 102 less two letters fits, and the piece
  // is drawn.
  print("ab", 102);
  await attached;
  await vi.waitFor(() => expect(shown).toBe("ab"));

  answers = [{ isNew: false, isContinued: true, output: "cdef", position: 106 }];
  // One letter ending at 106 starts at 105, but the screen is at 102. The gap makes the connection
  // drop the piece and attach again from 102, and the answer brings "cdef" with that letter in it.
  print("f", 106);
  await vi.waitFor(() => expect(shown).toBe("abcdef"));
  expect(requests.at(-1)).toMatchObject({ position: 102, cwd: "/shop" });
  print("g", 107);
  await vi.waitFor(() => expect(shown).toBe("abcdefg"));
  expect(requests).toHaveLength(2);
});

test("after a restart of the host a new shell begins below what is left of the old one", async () => {
  const { connection, onRestored } = open();
  await connection.attach();
  print("before", 106);
  await vi.waitFor(() => expect(shown).toBe("before"));
  expect(onRestored).not.toHaveBeenCalled();

  // `isContinued` stays false, so the screen is reset before the kept output is drawn.
  // `onRestored` is called because the shell is new and yet there is output.
  answers = [{ output: "before, kept\r\n", position: 9_000 }];
  listeners.hostBack!({ isNew: true });
  await vi.waitFor(() => expect(shown).toBe("before, kept\r\n"));
  expect(onRestored).toHaveBeenCalledOnce();
});

test("the end of a shell is told once, also when it came before the window", async () => {
  answers = [{ isNew: false, isRunning: false, exitCode: 3, output: "bye" }];
  const { connection } = open();
  await connection.attach();
  listeners.exit!({ sessionId: "t", exitCode: 3 });
  await vi.waitFor(() => expect(shown).toMatch(/^bye[^]*3[^]*$/));
  // The notice starts with this grey colour code: one notice cuts the text into two parts, a
  // second would make three.
  expect(shown.split("\x1b[90m")).toHaveLength(2);
});

test("a window out of sight draws what it has, lets go of the terminal, and catches up when it is back", async () => {
  const { connection } = open();
  await connection.attach();
  const look = (hidden: boolean) => {
    vi.spyOn(document, "hidden", "get").mockReturnValue(hidden);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  print("ab", 102);
  look(true);
  expect(shown).toBe("ab");
  expect(window.Norvane?.pty?.detach).toHaveBeenCalledWith("t");
  answers = [{ isNew: false, isContinued: true, output: "cd", position: 104 }];
  look(false);
  await vi.waitFor(() => expect(shown).toBe("abcd"));
  // The request names the position reached before hiding, so the host can send just "cd".
  expect(requests.at(-1)?.position).toBe(102);
});

test("a window behind another one comes back in the size that the terminal has there", async () => {
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  answers = [{ isUsedElsewhere: true, cols: 132, rows: 50 }];
  const { connection, terminal } = open();
  await connection.attach();
  // Without focus the request says `isBehind`, and the screen takes the 132 columns of the answer
  // in place of its own 80.
  expect([requests[0]?.isBehind, terminal.cols, connection.isUsedElsewhere()]).toEqual([true, 132, true]);
});

test("whoever types gets the size of their own window back, as often as another one takes it", async () => {
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  await open().connection.attach();
  for (const letter of "ab") {
    // Each round ends this window's use and sets the screen to 132 by 50. The letter then claims
    // the terminal, which fits it back to 80 by 24 and tells the host: two letters, two calls.
    listeners.usedElsewhere!({ sessionId: "t", cols: 132, rows: 50 });
    type(letter);
  }
  expect(resize.mock.calls).toEqual([
    ["t", 80, 24],
    ["t", 80, 24],
  ]);
});
