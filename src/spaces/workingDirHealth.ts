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

type FolderHealth =
  | "checking"
  | "ok"
  /** The folder was moved, renamed or deleted, or is on a disk that isn't there. */
  | "missing"
  /** The person hasn't opened the folder to Norvane on this device. */
  | "closed";

/** A disk that is plugged in, or a folder that the person has just allowed, is noticed by itself. */
const RECHECK_MS = 4_000;

const log = createLogger("WorkingDir");

/** Whether the folder of a workspace can be used now, and whether there is anything in it. */
export function useWorkspaceRootHealth({
  id,
  working_dir: folder = "",
}: Pick<SpaceRecord, "id" | "working_dir">) {
  const location = useDeviceStore(() => resolveRunLocation({ spaceId: id }));
  const { status, ...rest } = useFolderHealth(location === "local" ? folder : undefined);
  return { status: statusOf(location, status), ...rest };
}

/** Whether any folder of this computer can be used now. Nothing is looked at without one. */
export function useFolderHealth(folder: string | undefined) {
  const [answer, setAnswer] = useState<FolderState & { folder: string }>();
  const found = answer?.folder === folder ? answer : undefined;
  const { status, isEmpty = false } = found ?? { status: "checking" as const };

  const retry = useCallback(() => {
    if (folder !== undefined) void lookAt(folder).then((found) => setAnswer({ folder, ...found }));
  }, [folder]);

  useEffect(() => {
    retry();
    window.addEventListener("focus", retry);
    return () => window.removeEventListener("focus", retry);
  }, [retry]);
  const isLost = status === "missing" || status === "closed";
  useEffect(() => {
    if (!isLost) return;
    const timer = setInterval(retry, RECHECK_MS);
    return () => clearInterval(timer);
  }, [isLost, retry]);

  return { status, isEmpty, retry };
}

function statusOf(location: RunLocation, health: FolderHealth): WorkingDirHealth {
  if (location === "remote") return "elsewhere";
  if (location === "unresolved" || health === "checking") return "checking";
  return health === "ok" ? "ok" : "unreachable";
}

interface FolderState {
  status: FolderHealth;
  isEmpty?: boolean | undefined;
}

async function lookAt(folder: string): Promise<FolderState> {
  try {
    const found = await norvane()?.fileSystem?.pathExists?.(folder);
    if (!found) return { status: "ok" };
    return {
      status: !found.success ? "closed" : found.isDirectory ? "ok" : "missing",
      isEmpty: found.isEmpty,
    };
  } catch (error) {
    log.warn("the folder could not be checked:", error);
    return { status: "ok" };
  }
}
