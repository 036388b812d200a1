import { useCallback, useEffect, useState } from "react";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { resolveRunLocation, type RunLocation } from "./runLocation.ts";
import type { SpaceRecord } from "./useSpaceStore.ts";

export type WorkingDirHealth =
  | "checking"
  | "ok"
  /** Moved, renamed, deleted, on a disk that isn't there, or closed to Norvane. */
  | "unreachable"
  /** The workspace works on another device. */
  | "elsewhere";

/** A disk that is plugged in, or a folder that the person has just allowed, is noticed by itself. */
const RECHECK_MS = 4_000;

const log = createLogger("WorkingDir");

/** Whether the folder of a workspace can be used now, and whether there is anything in it. */
export function useWorkspaceRootHealth({
  id,
  working_dir: folder = "",
}: Pick<SpaceRecord, "id" | "working_dir">) {
  const location = useDeviceStore(() => resolveRunLocation({ spaceId: id }));
  const [answer, setAnswer] = useState<FolderState & { folder: string }>();
  const { isOk, isEmpty = false } = answer?.folder === folder ? answer : {};

  const retry = useCallback(() => {
    if (location === "local") void lookAt(folder).then((found) => setAnswer({ folder, ...found }));
  }, [location, folder]);

  useEffect(() => {
    retry();
    window.addEventListener("focus", retry);
    return () => window.removeEventListener("focus", retry);
  }, [retry]);
  useEffect(() => {
    if (isOk !== false) return;
    const timer = setInterval(retry, RECHECK_MS);
    return () => clearInterval(timer);
  }, [isOk, retry]);

  return { status: statusOf(location, isOk), isEmpty, retry };
}

function statusOf(location: RunLocation, isOk: boolean | undefined): WorkingDirHealth {
  if (location === "remote") return "elsewhere";
  if (location === "unresolved" || isOk === undefined) return "checking";
  return isOk ? "ok" : "unreachable";
}

interface FolderState {
  /** False also for a folder that the person hasn't opened to Norvane on this device. */
  isOk: boolean;
  isEmpty?: boolean | undefined;
}

async function lookAt(folder: string): Promise<FolderState> {
  try {
    const found = await norvane()?.fileSystem?.pathExists?.(folder);
    return { isOk: !found || (found.success && found.isDirectory), isEmpty: found?.isEmpty };
  } catch (error) {
    log.warn("the folder could not be checked:", error);
    return { isOk: true };
  }
}
