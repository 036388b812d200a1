import { closeSync, constants, openSync, readSync, writeSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import type { IPty } from "@lydell/node-pty";

/** What the library's types leave out. */
interface UnixPty extends IPty {
  fd: number;
  ptsName: string;
  _socket: { destroyed: boolean };
}

/** Ctrl+C, Ctrl+Z and Ctrl+\ stop what runs. */
const INTERRUPTS = ["\x03", "\x1a", "\x1c"];
const SHORT_MS = 5;
const LONG_MS = 200;

/**
 * Hands a terminal what people type and paste, as fast as its program reads. The library's own `write` would try again
 * and again where a program reads nothing, and hold up this whole process for as long.
 */
export function createTyped(terminal: IPty): (data: string) => void {
  // there, a pipe takes all of it
  if (process.platform === "win32") return (data) => terminal.write(data);
  const { fd, ptsName, _socket: socket } = terminal as UnixPty;
  let waiting: Buffer[] = [];
  let isAtWork = false;
  let isToMakeWay = false;
  let last = "";

  return (data) => {
    if (INTERRUPTS.includes(data) && (waiting.length > 0 || data === last)) {
      waiting = [];
      isToMakeWay = true;
    }
    last = data;
    waiting.push(Buffer.from(data));
    if (!isAtWork) void handOver();
  };

  async function handOver() {
    isAtWork = true;
    for (let pause = SHORT_MS; waiting.length > 0;) {
      if (isToMakeWay) await makeWay();
      const next = waiting[0]!;
      const taken = attempt(() => writeSync(fd, next));
      if (taken === undefined) waiting = [];
      else if (taken === next.length) waiting.shift();
      else {
        waiting[0] = next.subarray(taken);
        pause = taken > 0 ? SHORT_MS : Math.min(pause * 2, LONG_MS);
        await wait(pause, undefined, { ref: false });
      }
    }
    isAtWork = false;
  }

  /** The system takes no key, Ctrl+C neither, before somebody has read those that came earlier. */
  async function makeWay() {
    isToMakeWay = false;
    const flags = constants.O_RDONLY | constants.O_NOCTTY | constants.O_NONBLOCK;
    const file = attempt(() => openSync(ptsName, flags));
    if (!file) return;
    const bytes = Buffer.alloc(64 * 1024);
    // line by line; and what the system has held back follows a moment later
    for (let misses = 0; misses < 2; misses++) {
      while (attempt(() => readSync(file, bytes))) misses = 0;
      await wait(SHORT_MS);
    }
    closeSync(file);
  }

  /** 0 where it can't be done yet, and nothing once the terminal has ended. */
  function attempt(work: () => number): number | undefined {
    try {
      return socket.destroyed ? undefined : work();
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === "EAGAIN" ? 0 : undefined;
    }
  }
}
