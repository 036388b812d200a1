import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { ROOT } from "./sheets.ts";

/** Holds the number of the process that writes. */
const LOCK = join(ROOT, "node_modules/.texts.lock");

/** Runs the work while no other program writes sheets. */
export async function locked<Result>(work: () => Result): Promise<Result> {
  while (!take()) await delay(50);
  try {
    return work();
  } finally {
    rmSync(LOCK, { recursive: true, force: true });
  }
}

function take(): boolean {
  try {
    writeFileSync(LOCK, String(process.pid), { flag: "wx" });
    return true;
  } catch {
    if (!isHeld()) rmSync(LOCK, { recursive: true, force: true });
    return false;
  }
}

/** A program that broke off holds nothing any more. */
function isHeld(): boolean {
  try {
    // empty for the moment between its making and its writing
    const holder = Number(readFileSync(LOCK, "utf8") || process.pid);
    return process.kill(holder, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}
