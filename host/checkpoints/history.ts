import type { FileHistory } from "#protocol/host/folders.ts";
import { sizeOf } from "./checkpoints.ts";
import { hasGit } from "./git.ts";

/** What the repositories below `root` take, and whether there can be any. */
export async function describeHistory(root: string): Promise<FileHistory> {
  const [isKept, bytes] = await Promise.all([
    hasGit(),
    // the first agent that changes something makes the folder
    sizeOf(root).catch(() => 0),
  ]);
  return { isKept, bytes };
}
