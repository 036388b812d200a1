import { randomUUID } from "node:crypto";
import { access, constants, cp, lstat, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { encodeName } from "#protocol/diskNames.ts";
import { onDisk } from "../core/diskNames.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import type { Place } from "./grants.ts";
import { removeInside, within } from "./inside.ts";

/** Puts what lies there into the system's own trash; "NO_TRASH" where there is none for it. */
export async function trashAt(place: Place) {
  const found = await within(place.root, place.path, (name) => lstat(onDisk(name)));
  // the package takes no names that aren't text
  if (typeof onDisk(place.path) !== "string")
    return putIntoHomeTrash(place.path, (copy) =>
      within(place.root, place.path, (name) => rename(onDisk(name), copy)),
    );
  const { default: trash } = await import("trash");
  try {
    await trash(place.path, { glob: false });
  } catch (error) {
    const mayMove = await access(dirname(place.path), constants.W_OK).then(
      () => true,
      () => false,
    );
    if (!mayMove) throw error;
    if (process.platform !== "linux" || found.isDirectory())
      throw new HostFailure("NO_TRASH", messageOf(error));
    // many people may not make a trash on their second disk
    await putIntoHomeTrash(place.path, (copy) =>
      cp(place.path, copy, { verbatimSymlinks: true, preserveTimestamps: true }),
    );
    await removeInside(place.root, place.path);
  }
}

/** Into the trash of the person's home folder, where `put` brings what lies at the path. */
async function putIntoHomeTrash(path: string, put: (copy: string) => Promise<void>) {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "Trash");
  const name = randomUUID();
  const [copy, info] = [join(trash, "files", name), join(trash, "info", `${name}.trashinfo`)];
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  try {
    await Promise.all([copy, info].map((file) => mkdir(dirname(file), { recursive: true, mode: 0o700 })));
    await writeFile(
      info,
      `[Trash Info]\nPath=${path.split("/").map(encodeName).join("/")}\nDeletionDate=${localTime}\n`,
      {
        flag: "wx",
      },
    );
    await put(copy);
  } catch (error) {
    await Promise.all([copy, info].map((file) => rm(file, { force: true })));
    throw new HostFailure("NO_TRASH", messageOf(error));
  }
}
