/*
 * Keeps terminals and pasted files on disk, in two folders of their own for each account. Writing
 * is also when old files go: both kinds share one helper that ranks a folder's files by change
 * time and asks a rule which of them are old. Terminals go by rank and pasted files by age, so
 * without further writes to a folder nothing in it is cleared away here.
 */
import { randomBytes } from "node:crypto";
import { chmod, mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { PastedFile } from "#protocol/host/pty.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { safeName } from "../core/safeName.ts";
import type { StoredTerminal } from "./session.ts";

/** How many terminals are kept: as many as people come back to. */
const KEPT_TERMINALS = 50;
const KEPT_FILES_MS = 7 * 24 * 60 * 60_000;

/** What is kept of terminals on disk, below the folder of each account, for this user's eyes only. */
export function createTerminalStorage(accounts: string) {
  const folderOf = (accountId: string, name: "terminals" | "pasted") =>
    join(accounts, safeName(accountId), name);
  const fileOf = (accountId: string, sessionId: string) =>
    join(folderOf(accountId, "terminals"), `${safeName(sessionId)}.json`);

  return {
    read: (accountId: string, sessionId: string) => readJson<StoredTerminal>(fileOf(accountId, sessionId)),

    async write(accountId: string, sessionId: string, terminal: StoredTerminal) {
      await writePrivately(fileOf(accountId, sessionId), terminal);
      // Comes after the write, so that the new file counts too: of 51 files, at places 0 to 50,
      // the one at place 50 goes.
      await forgetOld(folderOf(accountId, "terminals"), ({ place }) => place >= KEPT_TERMINALS);
    },

    remove: (accountId: string, sessionId: string) => rm(fileOf(accountId, sessionId), { force: true }),

    removeAll: (accountId: string) => rm(folderOf(accountId, "terminals"), { recursive: true, force: true }),

    /** Keeps a file, and answers where it lies. */
    async keepFile(
      accountId: string,
      { bytes, mimeType, name }: PastedFile & { bytes: Uint8Array },
    ): Promise<string> {
      const folder = folderOf(accountId, "pasted");
      await mkdir(folder, { recursive: true, mode: 0o700 });
      // The mode given to mkdir reaches only folders that it makes; one from earlier gets it here.
      await chmod(folder, 0o700);
      await forgetOld(folder, ({ changedAt }) => changedAt < Date.now() - KEPT_FILES_MS);
      const mark = randomBytes(4).toString("hex");
      // Without a name the type gives the ending: image/png gives .png, image/svg+xml gives .svg
      // as \w stops at the plus, and text/plain gives .bin.
      const ending = name ? extname(name) : `.${/^image\/(\w+)/.exec(mimeType)?.[1] ?? "bin"}`;
      // Counted from the front, since a slice to -0 would empty a name without an ending, such as
      // Makefile.
      const stem = name ? name.slice(0, name.length - ending.length) : "image";
      const path = join(folder, safeName(`${stem.slice(0, 40)}-${mark}${ending}`));
      // Fails rather than overwrite, should the path exist.
      await writeFile(path, bytes, { mode: 0o600, flag: "wx" });
      return path;
    },
  };
}

interface StoredFile {
  path: string;
  changedAt: number;
}

/** `place` counts from the newest file on. */
async function forgetOld(folder: string, isOld: (file: StoredFile & { place: number }) => boolean) {
  const names = await readdir(folder);
  const files = await Promise.all(
    names.map(async (name): Promise<StoredFile | undefined> => {
      const path = join(folder, name);
      const found = await stat(path).catch(() => undefined);
      return found?.isFile() ? { path, changedAt: found.mtimeMs } : undefined;
    }),
  );
  const newestFirst = files
    .filter((file) => file !== undefined)
    .toSorted((one, other) => other.changedAt - one.changedAt);
  const old = newestFirst.filter((file, place) => isOld({ ...file, place }));
  await Promise.all(old.map(({ path }) => rm(path, { force: true })));
}
