/*
 * Runs file actions through the host and reports their failures as notices. Each action hands its
 * host call to one shared runner, which turns the outcome into true or false and shows a message
 * when it fails. Callers therefore need no error handling of their own, but must check the answer
 * before they go on as if the disk had changed.
 */
import type { Outcome } from "#protocol/host/envelope.ts";
import type { FailedEntry } from "#protocol/host/files.ts";
import { isHostAway, norvane } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { isPermissionError } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { childOf } from "./treeRows.ts";

/** What people do with files and folders on the disk. A failure is told to them; the answer says whether it worked. */

const log = createLogger("FileActions");

export function createEntry(directory: string, name: string, kind: "file" | "folder"): Promise<boolean> {
  return act((files) => files.createEntry?.(childOf(directory, name), kind));
}

/** Moves an entry into another folder, or gives it another name. */
export function moveEntry(from: string, to: string): Promise<boolean> {
  return act((files) => files.moveEntry?.(from, to));
}

/** Puts an entry into the trash. "noTrash": this disk has none, so that it can only be deleted for good. */
export async function trashEntry(path: string): Promise<boolean | "noTrash"> {
  // Kept outside the callback, because the runner only answers true or false and the code of the
  // failure is still needed afterwards.
  let failure: FailedEntry | undefined;
  const isDone = await act(async (files) => {
    const answer = await files.trashEntries?.([path]);
    // The call can succeed as a whole while its one path is listed as failed, so that list has to
    // be looked at, too.
    failure = answer?.success ? answer.failed[0] : undefined;
    // NO_TRASH passes as the successful answer, so no failure notice appears and the caller can
    // ask again. Any other failed entry becomes a failed outcome and is told.
    return failure && failure.code !== "NO_TRASH" ? { success: false, ...failure } : answer;
  });
  return failure?.code === "NO_TRASH" ? "noTrash" : isDone;
}

export function deleteForGood(path: string): Promise<boolean> {
  return act(async (files) => {
    const answer = await files.deleteEntries?.([path]);
    // As with the trash, a listed failure counts even if the call itself succeeded.
    const failure = answer?.success ? answer.failed[0] : undefined;
    return failure ? { success: false, ...failure } : answer;
  });
}

type Files = NonNullable<NonNullable<ReturnType<typeof norvane>>["fileSystem"]>;

/**
 * Never rejects because of the work: what it throws is logged, told and answered with false.
 * Without a file system, or without the wanted operation, the work gives undefined, which counts
 * as a failure.
 */
async function act(work: (files: Files) => Promise<Outcome | undefined> | undefined): Promise<boolean> {
  try {
    const answer = await work(norvane()?.fileSystem ?? {});
    if (answer?.success) return true;
    tellFailure(answer ?? { error: "" });
  } catch (error) {
    log.warn("a file action failed:", error);
    // With the host away, the lost connection is told instead of whatever was thrown.
    tellFailure(isHostAway() ? { code: "NO_CONNECTION" } : error);
  }
  return false;
}

function tellFailure(error: unknown): void {
  const { message, tone } = describeFolderActionError(
    error,
    i18n.t("context:openFile.outside", "Norvane 只能打开工作空间文件夹里的文件"),
    i18n.t("context:folder.errors.noPermission", "没有权限在这里进行更改"),
  );
  if (tone === "neutral") toast.warning(message);
  else toast.error(message);
}

export interface FolderActionFailure {
  message: string;
  /** How the notice looks; "neutral" where nothing is broken, and it just isn't allowed. */
  tone: "neutral" | "destructive";
}

export function describeFolderActionError(
  error: unknown,
  outsideWorkspace: string,
  noPermission: string,
): FolderActionFailure {
  // Takes failed outcomes, which carry `error`, as well as thrown errors, which carry `message`.
  // Null and undefined are read as an empty object.
  const {
    code,
    error: reason,
    message,
  } = (error ?? {}) as { code?: unknown; error?: unknown; message?: unknown };
  const text = [reason, message].find((part) => typeof part === "string" && part) ?? "";
  // Known codes are answered first, so their own messages win over the permission check below.
  if (code === "EEXIST")
    return { message: i18n.t("kivcode:fileOps.nameErrors.taken", "此名称已存在"), tone: "neutral" };
  if (code === "DISK_FULL")
    return {
      message: i18n.t("common:apiErrors.DISK_FULL", "磁盘已满，请腾出空间后重试"),
      tone: "destructive",
    };
  if (code === "NO_CONNECTION")
    return {
      message: i18n.t("common:apiErrors.NO_CONNECTION", "连不上 Norvane 服务器，什么都没有改变，请稍后重试"),
      tone: "neutral",
    };
  if (!isPermissionError(error)) return { message: messageOf(text) || outsideWorkspace, tone: "destructive" };
  // A permission error has two readings: with the code EACCES the system refused the right, and
  // noPermission is shown; without any such sign the path counts as outside the workspace.
  const isRight = REFUSED_RIGHT.test(`${String(code)} ${messageOf(text)}`);
  return { message: isRight ? noPermission : outsideWorkspace, tone: "neutral" };
}

const REFUSED_RIGHT = /\b(?:EACCES|EPERM|FS_PERMISSION_DENIED)\b|permission denied|operation not permitted/i;
