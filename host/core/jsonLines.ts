import { mkdir, open, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { errorCode } from "./failure.ts";

/**
 * Adds a line that only this user may read. It is on disk when this answers; when the disk takes no more, it fails,
 * and what was cut off is skipped by `readLines`.
 */
export async function appendLine(path: string, value: unknown): Promise<void> {
  const file = await openToAppend(path);
  try {
    const { size } = await file.stat();
    // not behind a line that was cut off
    await file.appendFile(`${size > 0 ? "\n" : ""}${JSON.stringify(value)}`);
    await file.datasync();
  } finally {
    await file.close();
  }
}

/** The lines that are whole; none when there is no such file. */
export async function readLines<Value>(path: string): Promise<Value[]> {
  const text = await readFile(path, "utf8").catch((error) => {
    if (errorCode(error) === "ENOENT") return "";
    throw error;
  });
  return text.split("\n").flatMap((line) => {
    try {
      return line ? [JSON.parse(line) as Value] : [];
    } catch {
      return [];
    }
  });
}

async function openToAppend(path: string) {
  try {
    return await open(path, "a", 0o600);
  } catch (error) {
    if (errorCode(error) !== "ENOENT") throw error;
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    return open(path, "a", 0o600);
  }
}
