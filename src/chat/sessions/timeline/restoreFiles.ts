/*
 * Compares a folder with an earlier state and brings chosen files back, both through the host's
 * checkpoint bridge. Each answer passes through done, which turns a missing host or a failure into
 * an exception. compareWithNow lets that reach its caller, while restoreFiles catches it, shows a
 * toast and returns false.
 */
import type { CheckpointFileSummary, CheckpointResult } from "#protocol/host/checkpoint.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { RESTORE_UNDO_MS } from "../constants.ts";

const log = createLogger("Timeline");

/** What would happen to the folder's files, if they became what they were. Fails where that isn't kept. */
export async function compareWithNow(folder: string, hash: string): Promise<CheckpointFileSummary[]> {
  const { checkpoint } = norvane() ?? {};
  // The folder's present state is written as a tree first, because diffSummary compares two
  // hashes.
  const { treeHash } = done(await checkpoint?.writeTree?.(folder));
  return done(await checkpoint?.diffSummary?.(folder, hash, treeHash)).files ?? [];
}

/** Brings them back, and offers to undo it. Says what went wrong: then all is as it was. */
export async function restoreFiles(
  folder: string,
  hash: string,
  paths: readonly string[],
  isUndo = false,
): Promise<boolean> {
  try {
    const { previousHash, notRestored } = done(
      await norvane()?.checkpoint?.restore?.(folder, hash, [...paths]),
    );
    // Undoing restores the same paths from the hash that stood before. It passes isUndo as true,
    // so that the undo offers no further undo.
    const undo = previousHash && !isUndo && (() => void restoreFiles(folder, previousHash, paths, true));
    const options = undo
      ? {
          duration: RESTORE_UNDO_MS,
          action: { label: i18n.t("common:undo", "撤销"), onClick: undo },
        }
      : {};
    // A partial restore still counts as done: it warns, keeps the undo on offer and returns true.
    if (notRestored)
      toast.warning(
        i18n.t(
          "chat:checkpoint.fileFailurePersistent",
          "文件层恢复未完全成功，请优先检查当前工作区文件状态。",
        ),
        options,
      );
    else if (isUndo) toast.success(i18n.t("chat:checkpoint.filesAsBefore", "文件已恢复原状"));
    else toast.success(i18n.t("chat:rewindHistory.historyFilesRestored", "文件已恢复到该版本点"), options);
    return true;
  } catch (error) {
    log.warn("files were not restored", error);
    toast.error(i18n.t("chat:checkpoint.restoreFailed", "恢复失败，请稍后重试"));
    return false;
  }
}

/**
 * No answer at all, as when the bridge or one of its methods is absent, is treated like an
 * unsuccessful one.
 */
function done<Answer extends CheckpointResult>(answer: Answer | undefined): Answer {
  if (!answer?.success) throw new Error(answer?.error ?? "No host answers.");
  return answer;
}
