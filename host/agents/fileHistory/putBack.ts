import { lstat, rename, rm, rmdir, symlink } from "node:fs/promises";
import { randomUUID } from "node:crypto";
import { dirname, join } from "node:path";
import type { LeftFile } from "#protocol/agent/timeline.ts";
import type { Contents } from "../../checkpoints/checkpoints.ts";
import { checkFolders, isSameFile, type Kept, readNow } from "../../checkpoints/contents.ts";
import { draftName, isInside, writeAtomically } from "../../core/files.ts";
import { atOnce } from "../../core/atOnce.ts";
import { errorCode } from "../../core/failure.ts";
import { removeInside, within } from "../../files/inside.ts";
import { written } from "../../files/written.ts";

/** A file that gets another content, if it still has the one that is expected. */
export interface Move {
  folder: string;
  /** The file's path relative to the folder, with "/". */
  path: string;
  from: Kept | null;
  to: Kept | null;
}

export const backwards = (moves: readonly Move[]): Move[] =>
  moves.map((move) => ({ ...move, from: move.to, to: move.from }));

const AT_ONCE = 16;
/** How much of files is held in memory. */
const MAX_BYTES = 64 * 1024 * 1024;

/**
 * Gives the files their other contents, each whole or not at all. What somebody has changed meanwhile stays, and is
 * answered. May be repeated after a crash: what is done already is left as it is.
 */
export async function putBack(contents: Contents, moves: readonly Move[]): Promise<LeftFile[]> {
  const left = new Array<LeftFile>();
  for (const [folder, own] of Map.groupBy(moves, (move) => move.folder)) {
    const removals = own.filter(({ to }) => to === null);
    const writes = own.filter(({ to }) => to !== null);
    // first, for a folder may stand where a file shall come
    await atOnce(AT_ONCE, removals, (move) => perform(move));
    const sizes = await contents.sizes(
      folder,
      writes.map(({ to }) => to!.blob),
    );
    for (const group of groupBySize(writes, ({ to }) => sizes.get(to!.blob) ?? 0)) {
      const found = await contents.read(
        folder,
        group.map(({ to }) => to!.blob),
      );
      await atOnce(AT_ONCE, group, (move) => perform(move, found.get(move.to!.blob)));
    }
    written(
      folder,
      own.map(({ path }) => path),
    );
  }
  return left;

  async function perform(move: Move, content?: Buffer) {
    const { folder, path, from, to } = move;
    const stays = (reason: LeftFile["reason"]) => void left.push({ path: join(folder, path), reason });
    const now = await readNow(folder, path, checkFolders());
    if (isSameFile(now, to)) return;
    if (!isSameFile(now, from)) return stays("changed_since");
    if (to && !content) return stays("not_kept");
    try {
      if (to) await write(folder, join(folder, path), to.mode, content!);
      else await remove(folder, join(folder, path));
    } catch (error) {
      // a full disk concerns all of them
      if (!REFUSED.has(errorCode(error) ?? "")) throw error;
      stays("not_allowed");
    }
  }
}

/** The system's word for a place where one may not write, or where something else stands now. */
const REFUSED = new Set(["EACCES", "EPERM", "EROFS", "ELOOP", "ENOTDIR", "EISDIR", "ENOTEMPTY"]);

const LINK = "120000";
const PROGRAM = "100755";

function write(root: string, path: string, mode: string, content: Buffer): Promise<unknown> {
  return within(
    root,
    path,
    async (name) => {
      if (mode === LINK) return replaceByLink(name, content.toString());
      const found = await lstat(name).catch(() => null);
      const rights = found?.isFile() ? found.mode & 0o777 : 0o666 & ~process.umask();
      // whoever may read a program may run it
      const running = (rights & 0o444) >> 2;
      return writeAtomically(name, content, mode === PROGRAM ? rights | running : rights & ~0o111);
    },
    { make: true },
  );
}

async function replaceByLink(name: string, target: string) {
  const draft = join(dirname(name), draftName(randomUUID()));
  try {
    await symlink(target, draft);
    await rename(draft, name);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}

/** Removes a file with the folders that hold nothing any more. */
async function remove(root: string, path: string) {
  await removeInside(root, path);
  for (let folder = dirname(path); folder !== root && isInside(root, folder); folder = dirname(folder)) {
    const isGone = await within(root, folder, rmdir).then(
      () => true,
      () => false,
    );
    if (!isGone) return;
  }
}

function groupBySize<Item>(items: readonly Item[], sizeOf: (item: Item) => number): Item[][] {
  const groups: Item[][] = [];
  let room = 0;
  for (const item of items) {
    room -= sizeOf(item);
    if (room < 0 || groups.length === 0) {
      groups.push([]);
      room = MAX_BYTES - sizeOf(item);
    }
    groups.at(-1)!.push(item);
  }
  return groups;
}
