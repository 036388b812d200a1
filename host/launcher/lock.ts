import { readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";

const LONGEST_WORK_MS = 5 * 60_000;

/** Runs the work while no other program is at the same one, in this checkout or in the given folder. */
export async function locked<Result>(
  name: string,
  work: () => Result,
  folder = join(import.meta.dirname, "../../node_modules"),
): Promise<Awaited<Result>> {
  // holds the number of the process that works
  const lock = join(folder, `.${name}.lock`);
  while (!take(lock)) await delay(50);
  const release = () => rmSync(lock, { recursive: true, force: true });
  process.once("exit", release);
  try {
    return await work();
  } finally {
    process.off("exit", release);
    release();
  }
}

function take(lock: string): boolean {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") {
      // made, but not written: the disk is full
      rmSync(lock, { force: true });
      throw error;
    }
    if (!isHeld(lock)) rmSync(lock, { recursive: true, force: true });
    return false;
  }
}

/** A program that broke off holds nothing any more, even if another one has its number by now. */
function isHeld(lock: string): boolean {
  try {
    if (Date.now() - statSync(lock).mtimeMs > LONGEST_WORK_MS) return false;
    const holder = readFileSync(lock, "utf8");
    // empty for the moment between its making and its writing
    if (!holder) return true;
    // our own number is that of a former program: in a container they begin anew with each start
    return Number(holder) !== process.pid && process.kill(Number(holder), 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}
