/*
 * Keeps one running watch per folder for all the pages that ask, and passes its changes on to each
 * of them. `watch` joins or begins the folder's entry in `folders`, notes the page there under a
 * fresh id and waits until watching has begun. `leave` takes the id out, and with the last one the
 * entry goes and its watches end.
 */
import { randomUUID } from "node:crypto";
import { dirname, join, relative } from "node:path";
import type { FileSystemWatchEvent } from "#protocol/host/files.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { type Change, watchFolder } from "./folderWatch.ts";

interface Share {
  page: Page;
  /** The folder as the page named it, perhaps by a link. */
  path: string;
}

interface Watched {
  shares: Map<string, Share>;
  begun: Promise<{ end(): void }[]>;
}

/** One watch for each folder, whoever asks for it and however often. */
export function createWatching(tell: (page: Page, event: FileSystemWatchEvent) => void) {
  const folders = new Map<string, Watched>();

  function begin(folder: string, gitFolder: string | undefined): Watched {
    const shares: Watched["shares"] = new Map();
    const tellAll = (changes: Change[] | null) => {
      for (const [watchId, { page, path }] of shares)
        for (const event of toEvents(changes, folder, path)) tell(page, { watchId, ...event });
    };
    const tellOfGit = () => tellAll([{ path: join(folder, ".git"), type: "change" }]);
    const watches = [
      watchFolder(folder, tellAll),
      // of a linked working tree, or of the repository around the folder
      ...(gitFolder ? [watchFolder(gitFolder, tellOfGit)] : []),
    ];
    // One of the two may run although the other failed. It is ended here, as the caller gets only
    // the error and nothing to end.
    const begun = Promise.all(watches).catch(async (error) => {
      for (const watch of await Promise.allSettled(watches))
        if (watch.status === "fulfilled") watch.value.end();
      throw error;
    });
    return { shares, begun };
  }

  function leave(watchId: string) {
    for (const [folder, { shares, begun }] of folders) {
      if (!shares.delete(watchId) || shares.size > 0) continue;
      folders.delete(folder);
      begun.then(
        (watches) => watches.forEach((watch) => watch.end()),
        () => undefined,
      );
    }
  }

  return {
    /** Begins to watch a folder, and answers the watch's id; it ends with the page at the latest. */
    async watch(page: Page, folder: string, path: string, gitFolder?: string): Promise<string> {
      const watchId = randomUUID();
      const watched = folders.get(folder) ?? begin(folder, gitFolder);
      // Entered before the first await, so a second page that asks meanwhile joins this watch.
      folders.set(folder, watched);
      watched.shares.set(watchId, { page, path });
      page.signal.addEventListener("abort", () => leave(watchId), { once: true });
      // A signal that was aborted earlier sends no event any more, and the share would stay for
      // good.
      if (page.signal.aborted) leave(watchId);
      try {
        await watched.begun;
      } catch (error) {
        leave(watchId);
        throw error;
      }
      return watchId;
    },
    leave,
  };
}

export type Watching = ReturnType<typeof createWatching>;

function toEvents(
  changes: Change[] | null,
  folder: string,
  named: string,
): Omit<FileSystemWatchEvent, "watchId">[] {
  if (!changes) return [{ eventType: "rename", isGlobal: true }];
  return changes.map(({ path, type }) => {
    // With the folder /real named as /link, a change at /real/a is told as /link/a.
    const fullPath = join(named, relative(folder, path));
    return { fullPath, parentDir: dirname(fullPath), eventType: type, isGlobal: false };
  });
}
