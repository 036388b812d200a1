import { createHash, randomUUID } from "node:crypto";
import { copyFile, mkdir, readdir, rename, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { errorCode } from "../core/failure.ts";

/** How long the index of a repository is kept that nobody opens any more. */
const KEPT_MS = 30 * 24 * 60 * 60_000;

/**
 * Copies of repositories' indexes, which git may write while it only looks: the repository stays as it is, and nobody
 * who works there meets a lock.
 */
export function createOwnIndexes(folder: string) {
  const copies = new Map<string, Promise<void>>();
  const users = new Map<string, number>();

  async function copy(source: string, changedAt: Date, name: string) {
    const target = join(folder, name);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const isThere = await stat(target).then(
      () => true,
      () => false,
    );
    if (!isThere) {
      const draft = join(folder, `${randomUUID()}.tmp`);
      // before anything was added there is none
      const isCopied = await copyFile(source, draft).then(
        () => true,
        (error) => {
          if (errorCode(error) === "ENOENT") return false;
          throw error;
        },
      );
      if (isCopied) {
        // git looks again at files that are as young as its index: the copy must not seem younger than it is
        await utimes(draft, new Date(), changedAt);
        await rename(draft, target);
      }
    }
    // left by a crash
    await rm(`${target}.lock`, { force: true });
    await removeOlder(name);
  }

  async function removeOlder(name: string) {
    const [repository = ""] = name.split("-");
    for (const other of await readdir(folder)) {
      if (other === name || users.has(other.replace(/\.lock$/, ""))) continue;
      const found = await stat(join(folder, other)).catch(() => null);
      const isForgotten = found !== null && Date.now() - found.atimeMs > KEPT_MS;
      if (!other.startsWith(`${repository}-`) && !isForgotten) continue;
      copies.delete(other);
      await rm(join(folder, other), { force: true });
    }
  }

  return {
    /** Calls `look` with a copy of the index as it is now. */
    async use<Result>(gitFolder: string, look: (file: string) => Promise<Result>): Promise<Result> {
      const source = join(gitFolder, "index");
      const found = await stat(source, { bigint: true }).catch(() => null);
      const version = found ? `${found.ino}.${found.size}.${found.mtimeNs}` : "none";
      const repository = createHash("sha256").update(gitFolder).digest("hex").slice(0, 32);
      const name = `${repository}-${version}`;
      users.set(name, (users.get(name) ?? 0) + 1);
      try {
        const copied = copies.get(name) ?? copy(source, new Date(Number(found?.mtimeMs ?? 0)), name);
        copies.set(name, copied);
        await copied.catch((error) => {
          copies.delete(name);
          throw error;
        });
        return await look(join(folder, name));
      } finally {
        const left = (users.get(name) ?? 1) - 1;
        if (left > 0) users.set(name, left);
        else users.delete(name);
      }
    },
  };
}

export type OwnIndexes = ReturnType<typeof createOwnIndexes>;
