import { useEffect, useEffectEvent } from "react";
import type { FileSystemWatchEvent } from "#protocol/host/files.ts";
import { norvane, onHostBack } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { classifyWatchSetupError, recordWatchSetupFailure } from "./watching/setupFailures.ts";

export interface WatchedRoot {
  id: string;
  rootPath: string;
}

/** `isGlobal`, or no `fullPath`: anything below the root may have changed. */
export type FolderChange = Omit<FileSystemWatchEvent, "watchId">;

type OnBatch = (rootId: string, changes: readonly FolderChange[]) => void;

/** How long nothing more must happen before a batch of changes is told. */
const QUIET_MS = 200;
/** Where something is written without a pause. */
const LONGEST_WAIT_MS = 1_000;
/** Where the system can't tell. */
const LOOK_AGAIN_MS = 10_000;
/** How long to wait before a folder is looked for again that isn't there. */
const TRY_AGAIN_MS = 4_000;

const ANYTHING: FolderChange = { eventType: "change", isGlobal: true };

const log = createLogger("FolderWatch");

/**
 * Tells in batches what happens on the disk below some folders, whoever does it, until the answered function is called.
 * The first batch comes once the folder is being watched: what happened until then, nobody has told.
 */
export function watchFolders(roots: readonly WatchedRoot[], onBatch: OnBatch): () => void {
  const watches = roots.map(({ id, rootPath }) =>
    watchFolder(rootPath, (changes) => {
      try {
        onBatch(id, changes);
      } catch (error) {
        log.error("caller onBatch threw:", error);
      }
    }),
  );
  return () => watches.forEach((end) => end());
}

/** Watches folders for as long as the component is in sight. */
export function useFolderWatchBatches(roots: readonly WatchedRoot[], onBatch: OnBatch): void {
  const tell = useEffectEvent(onBatch);
  const signature = JSON.stringify(roots.map(({ id, rootPath }) => [id, rootPath]));
  useEffect(() => {
    const watched = (JSON.parse(signature) as [string, string][]).map(([id, rootPath]) => ({ id, rootPath }));
    return watchFolders(watched, (id, changes) => tell(id, changes));
  }, [signature]);
}

function watchFolder(rootPath: string, onBatch: (changes: readonly FolderChange[]) => void): () => void {
  const files = norvane()?.fileSystem;
  const batch = gather(onBatch);
  let watchId: string | undefined;
  let isOver = false;
  let endLooking: (() => void) | undefined;

  const begin = async () => {
    const failure = await tryToWatch();
    if (isOver || failure === undefined) return;
    if (recordWatchSetupFailure({ rootPath, ...failure }))
      log.warn("fs:watch 失败:", rootPath, messageOf(failure.error));
    const isMissing = classifyWatchSetupError(messageOf(failure.error), failure.source) === "path_not_found";
    endLooking?.();
    // one on a disk that is plugged in again is watched from then on; where the system has no more watches, it stays so
    endLooking = isMissing
      ? lookAgain(() => void begin(), TRY_AGAIN_MS)
      : lookAgain(() => batch.add(ANYTHING), LOOK_AGAIN_MS);
  };
  const tryToWatch = async () => {
    if (!files?.watch || !files.unwatch || !files.onWatchEvent)
      return { error: "window.norvane.fileSystem watch API not available", source: "result_failed" } as const;
    try {
      const answer = await files.watch(rootPath, { recursive: true });
      if (!answer.success) return { error: answer.error ?? "", source: "result_failed" } as const;
      // the window came to the front while it was tried
      if (isOver || watchId) return end(answer.watchId);
      watchId = answer.watchId;
      endLooking?.();
      endLooking = undefined;
      batch.add(ANYTHING);
      return undefined;
    } catch (error) {
      return { error, source: "thrown" } as const;
    }
  };
  const end = (id: string | undefined): undefined => {
    if (id) files?.unwatch?.(id).catch((error: unknown) => log.debug("a watch didn't end:", error));
  };

  const endHearing = files?.onWatchEvent?.(({ watchId: id, ...change }) => {
    if (id === watchId) batch.add(change);
  });
  const endFollowingHost = onHostBack(() => {
    end(watchId);
    watchId = undefined;
    void begin();
  });
  void begin();
  return () => {
    isOver = true;
    endHearing?.();
    endFollowingHost();
    endLooking?.();
    batch.drop();
    end(watchId);
  };
}

function gather(onBatch: (changes: readonly FolderChange[]) => void) {
  let pending: FolderChange[] = [];
  let since = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tell = () => {
    const changes = pending;
    pending = [];
    onBatch(changes);
  };
  return {
    add(change: FolderChange) {
      if (pending.length === 0) since = Date.now();
      pending.push(change);
      clearTimeout(timer);
      timer = setTimeout(tell, Math.max(0, Math.min(QUIET_MS, since + LONGEST_WAIT_MS - Date.now())));
    },
    drop() {
      clearTimeout(timer);
      pending = [];
    },
  };
}

function lookAgain(look: () => void, interval: number): () => void {
  const timer = setInterval(() => !document.hidden && look(), interval);
  window.addEventListener("focus", look);
  return () => {
    clearInterval(timer);
    window.removeEventListener("focus", look);
  };
}
