/*
 * Asks another device about a workspace's folder through one API call and wraps the answers as
 * query options for listings, file previews, git status and diffs. Every failure leaves as a
 * RemoteFolderError, whose code tells the reason. All query keys begin with the same two parts,
 * the shared name and the space, so that one call can invalidate everything read of a space.
 */
import { queryOptions } from "@tanstack/react-query";
import { DEVICE } from "#protocol/api/device.ts";
import type {
  FolderAction,
  FolderQueries,
  FolderQueryRequest,
  RemoteEntry,
  RemoteFilePreview,
  RemoteListing,
} from "#protocol/api/folderQuery.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";

/** Why another device's files can't be shown. */
export class RemoteFolderError extends Error {
  override name = "RemoteFolderError";
  /**
   * Either the error's own code, "HTTP_" with the status, or "NETWORK_ERROR".
   */
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const TIMEOUT_SECONDS = 15;

/** Asks the device on which a workspace works. */
async function queryRemoteFolder<Action extends FolderAction>(
  spaceId: string,
  action: Action,
  params: FolderQueries[Action]["params"],
): Promise<FolderQueries[Action]["answer"]> {
  const body = { space_id: spaceId, action, params, timeout_seconds: TIMEOUT_SECONDS } as FolderQueryRequest;
  try {
    return (await apiService.call(DEVICE.QUERY, { body })) as FolderQueries[Action]["answer"];
  } catch (error) {
    const { message } = error as Error;
    // Must come before the line that builds a code from the status: an error with status 0 has no
    // HTTP answer behind it and would else be called "HTTP_0".
    if (!(error instanceof ApiError) || error.status === 0)
      throw new RemoteFolderError("NETWORK_ERROR", message);
    // The error's own code wins, such as "TASK_TIMEOUT" with status 409; a 502 without one becomes
    // "HTTP_502".
    throw new RemoteFolderError(error.code || `HTTP_${error.status}`, message);
  }
}

/** Lists a folder of another device, which may have another version of Norvane: what isn't an entry is left out. */
export async function listRemoteDir(spaceId: string, path: string): Promise<RemoteListing> {
  // The answer's type is only a cast, so both fields are checked before use: no array gives no
  // entries, and anything but true counts as not truncated.
  const { entries, truncated } = await queryRemoteFolder(spaceId, "fs.list_dir", { path });
  return {
    entries: Array.isArray(entries) ? entries.flatMap((entry: unknown) => readEntry(entry) ?? []) : [],
    truncated: truncated === true,
  };
}

/**
 * Name and path are required. The rest falls back: size to 0, the time to null, and isDirectory to
 * false unless it is exactly true.
 */
function readEntry(entry: unknown): RemoteEntry | undefined {
  if (!isRecord(entry)) return undefined;
  const { isDirectory, size, modifiedAt } = entry;
  const [name, path] = [text(entry["name"]), text(entry["path"])];
  if (!name || !path) return undefined;
  return {
    name,
    path,
    isDirectory: isDirectory === true,
    size: typeof size === "number" ? size : 0,
    modifiedAt: typeof modifiedAt === "number" ? modifiedAt : null,
  };
}

const fetchRemoteFilePreview = (spaceId: string, path: string): Promise<RemoteFilePreview> =>
  queryRemoteFolder(spaceId, "fs.read_preview", { path });

/**
 * First part of each key here; refreshRemoteFolder relies on it, as invalidation matches by
 * prefix.
 */
const KEY = "remote-folder";
/** Has a question asked once: the device has had its time, and whoever looks may ask again. */
const ONCE = { retry: false } as const;

export const remoteDirQuery = (spaceId: string, path: string) =>
  queryOptions({
    ...ONCE,
    queryKey: [KEY, spaceId, "folder", path],
    queryFn: () => listRemoteDir(spaceId, path),
  });

export const remoteFileQuery = (spaceId: string, path: string) =>
  queryOptions({
    ...ONCE,
    queryKey: [KEY, spaceId, "file", path],
    queryFn: () => fetchRemoteFilePreview(spaceId, path),
  });

const STATUS_EVERY_MS = 30_000;

export const remoteStatusQuery = (spaceId: string) =>
  queryOptions({
    ...ONCE,
    queryKey: [KEY, spaceId, "status"],
    queryFn: () => queryRemoteFolder(spaceId, "git.status", {}),
    refetchInterval: STATUS_EVERY_MS,
  });

/**
 * A diff closed and opened again within 10 seconds comes from the cache, unless a refresh has
 * invalidated it.
 */
const DIFF_FRESH_MS = 10_000;

export const remoteDiffQuery = (spaceId: string, file_path: string, staged: boolean) =>
  queryOptions({
    ...ONCE,
    queryKey: [KEY, spaceId, "diff", file_path, staged],
    queryFn: async () => (await queryRemoteFolder(spaceId, "git.diff", { file_path, staged })).diff,
    staleTime: DIFF_FRESH_MS,
  });

/** Reads anew what shows of a device's folder. */
export const refreshRemoteFolder = (spaceId: string): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: [KEY, spaceId] });
