import { randomUUID } from "node:crypto";
import { chmod, mkdir, open, readFile, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { errorCode } from "./failure.ts";

/** Replaces the file whole or not at all, whatever happens meanwhile. */
export async function writeAtomically(path: string, content: string | Uint8Array, mode = 0o644) {
  const draft = `${path}.${randomUUID().slice(0, 8)}.tmp`;
  try {
    const file = await open(draft, "wx", mode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}

/** For what only this user may read. */
export async function writePrivately(path: string, value: unknown) {
  await makePrivateFolder(dirname(path));
  await writeAtomically(path, JSON.stringify(value), 0o600);
}

export async function makePrivateFolder(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
}

/** The parsed JSON file, or nothing when there is none or it is damaged. */
export async function readJson<Value>(path: string): Promise<Value | null> {
  try {
    return JSON.parse(await readFile(path, "utf8")) as Value;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return null;
    if (error instanceof SyntaxError) {
      console.warn(`[host] ${path} is damaged and is not used.`);
      return null;
    }
    throw error;
  }
}
