import { mkdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { ROOT } from "./sheets.ts";

const LOCK = join(ROOT, "node_modules/.texts.lock");

/** Writing takes well under a second, so an older lock was left by a program that broke off. */
const ABANDONED_AFTER_MS = 30_000;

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
    mkdirSync(LOCK);
    return true;
  } catch {
    const age = Date.now() - (statSync(LOCK, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    if (age > ABANDONED_AFTER_MS) rmSync(LOCK, { recursive: true, force: true });
    return false;
  }
}
