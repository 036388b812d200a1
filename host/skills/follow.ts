import { mkdir } from "node:fs/promises";
import { messageOf } from "../core/failure.ts";
import { realPath } from "../core/files.ts";
import { watchFolder } from "../files/folderWatch.ts";
import type { SkillOwner } from "./localSkills.ts";

const PAUSE_MS = 300;

/** Tells when skills have changed, by Norvane or by other programs: once for all that happens in a moment. */
export function createFollower(folderOf: (owner: SkillOwner) => string, tell: (owner: SkillOwner) => void) {
  let followed = "";
  let watch: Promise<{ end(): void } | null> = Promise.resolve(null);
  const waiting = new Map<string, NodeJS.Timeout>();

  function changed(owner: SkillOwner) {
    const folder = folderOf(owner);
    clearTimeout(waiting.get(folder));
    const later = setTimeout(() => {
      waiting.delete(folder);
      tell(owner);
    }, PAUSE_MS);
    waiting.set(folder, later.unref());
  }

  return {
    changed,

    /** Follows the skills of a person who looks at them: only one works here at a time. */
    follow(owner: SkillOwner) {
      const folder = folderOf(owner);
      if (folder === followed) return;
      followed = folder;
      void watch.then((former) => former?.end());
      watch = begin(owner, folder);
    },

    async close() {
      followed = "";
      for (const timer of waiting.values()) clearTimeout(timer);
      (await watch)?.end();
    },
  };

  async function begin(owner: SkillOwner, folder: string) {
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      return await watchFolder(await realPath(folder), () => changed(owner));
    } catch (error) {
      // the next look at the list shows what has changed
      console.warn("[skills] nobody hears of changes:", messageOf(error));
      if (followed === folder) followed = "";
      return null;
    }
  }
}
