import { messageOf } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { normalizeSlashPath } from "#src/services/paths.ts";
import { recordRuntimeEvent } from "#src/shell/trace.ts";
import { toast } from "#src/ui/toast.tsx";

export interface WatchSetupFailure {
  rootPath: string;
  error: unknown;
  /** The host refused, or the call itself failed. */
  source: "result_failed" | "thrown";
  now?: number;
}

/** A folder that can't be watched is tried again and again. */
const REPEAT_WINDOW_MS = 60_000;

const recordedAt = new Map<string, number>();

/** Whether the person was told: they need to hear it once. */
let isTold = false;

/** Records for the diagnostics that a watch couldn't begin. False for a failure that was recorded a moment ago. */
export function recordWatchSetupFailure({
  rootPath,
  error,
  source,
  now = Date.now(),
}: WatchSetupFailure): boolean {
  const text = error ? messageOf(error) : "";
  const errorCode = classifyWatchSetupError(text, source);
  if (errorCode === "unknown" && text && !isTold) {
    isTold = true;
    // Linux has only so many watches
    toast.info(i18n.t("context:folder.status.notWatched", "无法实时监视此文件夹，其中的变动会晚几秒显示"));
  }
  const root = normalizeSlashPath(rootPath);
  const key = `${errorCode}\0${root}`;
  if (now - (recordedAt.get(key) ?? -Infinity) < REPEAT_WINDOW_MS) return false;
  recordedAt.set(key, now);
  recordRuntimeEvent({
    system: "code",
    type: "fs_watch_setup_failed",
    detail: { rootPath: root, error: text, errorCode, source },
  });
  return true;
}

export function classifyWatchSetupError(text: string, source: WatchSetupFailure["source"]): string {
  if (source === "thrown") return "thrown_exception";
  return CODES.find(([, pattern]) => pattern.test(text))?.[0] ?? "unknown";
}

const CODES: [code: string, pattern: RegExp][] = [
  ["preload_unavailable", /preload|not available|unavailable/i],
  ["outside_workspace", /outside/i],
  ["access_denied", /access denied|permission|eacces|not opened/i],
  ["not_a_directory", /not a directory|enotdir/i],
  ["path_not_found", /not found|no such|enoent|does not exist/i],
];
