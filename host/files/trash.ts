import { randomUUID } from "node:crypto";
import { access, constants, cp, lstat, mkdir, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { HostFailure, messageOf } from "../core/failure.ts";
import type { Place } from "./grants.ts";
import { removeInside, within } from "./inside.ts";

/** Puts what lies there into the system's own trash; "NO_TRASH" where there is none for it. */
export async function trashAt(place: Place) {
  const found = await within(place.root, place.path, (name) => lstat(name));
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
    await trashAtHome(place);
  }
}

/** Many people may not make a trash on their second disk. Single files then go to the one in their home folder. */
async function trashAtHome({ root, path }: Place) {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "Trash");
  const name = randomUUID();
  const [copy, info] = [join(trash, "files", name), join(trash, "info", `${name}.trashinfo`)];
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  try {
    await Promise.all([copy, info].map((file) => mkdir(dirname(file), { recursive: true, mode: 0o700 })));
    await writeFile(info, `[Trash Info]\nPath=${encodeURI(path)}\nDeletionDate=${localTime}\n`, {
      flag: "wx",
    });
    await cp(path, copy, { verbatimSymlinks: true, preserveTimestamps: true });
  } catch (error) {
    await Promise.all([copy, info].map((file) => rm(file, { force: true })));
    throw new HostFailure("NO_TRASH", messageOf(error));
  }
  await removeInside(root, path);
}
