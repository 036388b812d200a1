/*
 * Runs one shell session through a real terminal on fake timers and checks the words told after
 * each step. The steps share that terminal, so their order matters.
 */
import { Terminal } from "@xterm/xterm";
import { expect, test, vi } from "vitest";
import { followOutput } from "./followOutput.ts";

const PROMPT = "shop$ ";

test("says what a command prints, what it asks and which line comes back, but nothing that was typed", async () => {
  vi.useFakeTimers();
  const terminal = new Terminal({ allowProposedApi: true });
  const said: string[] = [];
  const end = followOutput(terminal, (words) => said.push(words));
  const print = async (text: string) => {
    terminal.write(text);
    // Outlasts the 300 ms pause that each write starts anew.
    await vi.advanceTimersByTimeAsync(1_000);
    return said.splice(0);
  };
  const type = (keys: string, echo = keys) => {
    terminal.input(keys);
    return print(echo);
  };
  expect(await print(`old output\r\n${PROMPT}`)).toEqual([PROMPT]);
  expect(await type("ls")).toEqual([]);
  expect(await type("\r", `\r\na.txt\r\nb.txt\r\n${PROMPT}`)).toEqual(["a.txt\nb.txt"]);
  // The screen now holds "shop$ ls", from which the remembered prompt is cut.
  expect(await type("\x1B[A", "ls")).toEqual(["ls"]);
  expect(await type("\r", "\r\n")).toEqual([]);
  expect(await print("Go on? [y/N] ")).toEqual(["Go on? [y/N] "]);
  expect(await print("\x1B[?1049h~ a whole screen")).toEqual([]);
  end();
  vi.useRealTimers();
});
