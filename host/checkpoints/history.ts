import { execFile } from "node:child_process";
import type { FileHistory } from "#protocol/host/folders.ts";
import { sizeOf } from "./checkpoints.ts";

/** What the repositories below `root` take, and whether there can be any. */
export async function describeHistory(root: string): Promise<FileHistory> {
  const [isKept, bytes] = await Promise.all([
    new Promise<boolean>((resolve) => execFile("git", ["--version"], (error) => resolve(error === null))),
    // the first agent that changes something makes the folder
    sizeOf(root).catch(() => 0),
  ]);
  return { isKept, bytes };
}
