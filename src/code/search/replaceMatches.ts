/*
 * Carries out a replacement, from a fresh search to the way back. prepare saves open files and
 * searches again, as only what is found now gives edits. executeReplace commits the folder's state
 * before the host writes, and rememberReplaced then notes the state after writing. Between these
 * two, undo can tell which files somebody has touched since, and restores only the others.
 * Refusals and failures end as toasts and don't reach the caller.
 */
import type { CheckpointResult } from "#protocol/host/checkpoint.ts";
import type { ReplaceEdit, ReplaceInFilesResult } from "#protocol/host/files.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf, pathBelow } from "#src/services/paths.ts";
import { inSentences, listed } from "#src/services/phrases.ts";
import { toast } from "#src/ui/toast.tsx";
import { saveDocument } from "../documents/documents.ts";
import { fileDocument } from "../documents/openFiles.ts";
import { editsOf, MOST_EDITS, type SearchFileGroup, type SearchMatch } from "./matches.ts";
import { searchFiles, type SearchOptions } from "./searchFiles.ts";

const log = createLogger("KeywordSearch");

/** What somebody wants to replace, as they have seen it. */
export type ReplaceRequest =
  | { scope: "one"; file: string; match: SearchMatch }
  | { scope: "file"; file: string }
  | { scope: "all"; files: readonly string[] };

export interface ReplaceJob {
  rootPath: string;
  options: SearchOptions;
  request: ReplaceRequest;
  /** Reads the results anew. */
  onChanged: () => Promise<void>;
  /** How to take it back, for as long as somebody may want that; nothing once they have. */
  onUndoable: (undo: (() => void) | undefined) => void;
}

/** The files of the request may have changed since the search. */
type Refusal = { title?: string; description: string };

/**
 * How long the toast offers the undo. The one handed to onUndoable doesn't end with it.
 */
const UNDO_MS = 15_000;
const PARTIAL_MS = 5_000;
const MOST_REASONS = 5;
/** How often replacing is tried: where somebody goes on writing meanwhile, the editor asks them afterwards. */
const MOST_TRIES = 5;

/** Replaces what the request means now, and offers to take it back. Says itself how it went. */
export async function confirmReplace(job: ReplaceJob): Promise<void> {
  try {
    const edits = await prepare(job);
    // Edits come as an array, which has no description; only a refusal has one.
    if ("description" in edits) toast({ title: failed(), ...edits, variant: "destructive" });
    else await executeReplace(job, edits);
  } catch (error) {
    log.error("跨文件替换失败", (error as Error).name);
    toast({ title: failed(), variant: "destructive" });
  }
}

const failed = () => i18n.t("kivcode:keywordSearch.replaceFailed", "替换失败");

/** What nobody has saved yet goes to the disk first, where the replacement happens. */
async function prepare({ rootPath, options, request }: ReplaceJob): Promise<ReplaceEdit[] | Refusal> {
  const asked = request.scope === "all" ? request.files : [request.file];
  // Starts with the files asked for; after each search it holds those that have edits now.
  let files = [...asked];
  // Saves, searches, then looks for unsaved files again, as somebody may write while either runs.
  // After the fifth search, unsaved files no longer cause another round.
  for (let tries = 1; ; tries++) {
    const unsaved = files.filter((file) => fileDocument(file)?.isUnsaved);
    for (const file of unsaved)
      if (!(await isSaved(file)))
        return {
          description: i18n.t("kivcode:keywordSearch.saveDirtyFailed", {
            file: fileNameOf(file),
            defaultValue: "「{{file}}」有未保存的改动，且无法保存",
          }),
        };
    // One more than allowed, so that 5,001 edits show up as too many while 5,000 pass. For "all"
    // no files are named: the whole folder is searched, and a file that matches only now takes
    // part.
    const limits = { total: MOST_EDITS + 1, ...(request.scope !== "all" && { files }) };
    const found = await searchFiles(rootPath, options, limits);
    // A search that failed and one that found nothing end with the same answer.
    if (!("groups" in found) || found.groups.length === 0)
      return { description: i18n.t("kivcode:keywordSearch.replaceNoPreview", "没有可替换的内容") };
    const edits = found.groups.flatMap((group) => editsFor(request, group));
    files = [...new Set(edits.map(({ file }) => file))];
    // a file that came in only now may have unsaved words, too
    if (tries < MOST_TRIES && files.some((file) => fileDocument(file)?.isUnsaved)) continue;
    // A cut result is refused even if its edits are few, as matches beyond the cut would stay
    // unreplaced.
    if (edits.length > 0 && edits.length <= MOST_EDITS && !found.isCut) return edits;
    return {
      title:
        request.scope === "one"
          ? failed()
          : i18n.t("kivcode:keywordSearch.replaceUnavailable", "现在无法替换"),
      description:
        edits.length > 0
          ? i18n.t("kivcode:keywordSearch.replaceTooMany", "一次替换的内容太多，请缩小搜索范围")
          : i18n.t("kivcode:keywordSearch.replaceTargetChanged", "匹配的内容已经改变，请重新搜索"),
    };
  }
}

/** The edits that the request means, of what was found now. */
export function editsFor(request: ReplaceRequest, group: SearchFileGroup): ReplaceEdit[] {
  if (request.scope !== "one") return editsOf(group);
  const { line, column, matchText } = request.match;
  const match = group.matches.find(
    (now) => now.line === line && now.column === column && now.matchText === matchText,
  );
  return group.file === request.file && match ? editsOf({ file: group.file, matches: [match] }) : [];
}

async function isSaved(file: string): Promise<boolean> {
  try {
    await saveDocument(file);
    return true;
  } catch (error) {
    log.error("保存脏文件失败", fileNameOf(file), (error as Error).name);
    return false;
  }
}

/** Nothing is written before the folder's present state is kept. */
async function executeReplace(
  { rootPath, onChanged, onUndoable }: ReplaceJob,
  edits: ReplaceEdit[],
): Promise<void> {
  const { checkpoint, fileSystem } = norvane() ?? {};
  const tellFailure = (description: string | undefined) =>
    void toast({ title: failed(), description, variant: "destructive" });
  // Asked before anything else: without a commit there would be no state to go back to.
  if (!checkpoint?.init || !checkpoint.commit)
    return tellFailure(
      i18n.t("kivcode:keywordSearch.checkpointUnavailable", "无法保存当前状态，没有替换任何内容"),
    );
  const notKept = ({ error }: CheckpointResult) =>
    tellFailure(
      error ?? i18n.t("kivcode:keywordSearch.checkpointFailed", "保存当前状态失败，没有替换任何内容"),
    );
  const begun = await checkpoint.init(rootPath);
  if (!begun.success) return notKept(begun);
  const kept = await checkpoint.commit(rootPath, {
    kind: "safety_before_replace",
    trigger: "kivcode_replace",
    allowEmpty: true,
    visibleInHistory: false,
  });
  // Undo restores from this hash, so a success without one stops the replacement as well.
  if (!kept.success || !kept.commitHash) return notKept(kept);

  const result = await fileSystem?.replaceInFiles?.({ rootPath, edits });
  // A failure that lists files goes on, as some of them may have been written and then need an
  // undo and a report.
  if (!result || (!result.success && result.files.length === 0)) return tellFailure(result?.error);
  const changed = result.files.flatMap(({ file, status }) => (status === "success" ? [file] : []));
  // Has to follow the writing directly: what the files hold at this moment is later taken for the
  // work of the replacement.
  const takeBack =
    changed.length > 0 ? await rememberReplaced(rootPath, kept.commitHash, changed) : undefined;
  // Withdraws the offer before it starts, so that the panel can't run it twice, and makes it again
  // when takeBack gives false. The results are read anew in both cases. It can name itself, as it
  // runs only once undo is set.
  const undo =
    takeBack &&
    (async () => {
      onUndoable(undefined);
      if (!(await takeBack())) onUndoable(undo);
      await onChanged();
    });
  if (undo) onUndoable(undo);
  // Comes before the new search, so that the person needn't wait for that to hear how it went.
  tellResult(result, undo);
  await onChanged();
}

function reasonOf({ code, reason }: ReplaceInFilesResult["files"][number]): string | undefined {
  switch (code) {
    case "IGNORED":
      return i18n.t("kivcode:keywordSearch.fileIgnored", "Git 忽略了这个文件，替换后无法撤销");
    case "CHANGED":
      return i18n.t("kivcode:keywordSearch.fileChanged", "搜索之后它的内容变了");
    case "EACCES":
    case "EPERM":
    case "EROFS":
      return i18n.t("kivcode:unsaveable.protected");
    default:
      return reason;
  }
}

function tellResult(
  { files, status, totalReplacements }: ReplaceInFilesResult,
  undo: (() => void) | undefined,
): void {
  const count = (wanted: string) => files.filter((file) => file.status === wanted).length;
  const [skipped, notDone] = [count("skipped"), count("failed")];
  const isPartial = skipped + notDone > 0;
  // Files without a known reason get no sentence here, but they still count in the summary.
  const reasons = files.flatMap((result) => {
    const reason = result.status === "success" ? undefined : reasonOf(result);
    if (!reason) return [];
    return i18n.t("kivcode:keywordSearch.replaceFileReason", {
      file: fileNameOf(result.file),
      reason: reason.replace(/[.。]$/, ""),
      defaultValue: "「{{file}}」未替换：{{reason}}。",
    });
  });
  // A status of "failed" goes first; otherwise one skipped or failed file is enough to call the
  // result partial.
  const title =
    status === "failed"
      ? failed()
      : isPartial
        ? i18n.t("kivcode:keywordSearch.replacePartial", "只替换了一部分")
        : i18n.t("kivcode:keywordSearch.replaceSuccess", "已替换");
  const summary = i18n.t("kivcode:keywordSearch.replaceSummary", {
    files: count("success"),
    replacements: totalReplacements,
    skipped,
    failed: notDone,
    defaultValue: "已替换 {{files}} 个文件中的 {{replacements}} 处，跳过 {{skipped}}，失败 {{failed}}。",
  });
  const warning =
    undo && i18n.t("kivcode:keywordSearch.undoWarning", "撤销会恢复这些文件，之后改过的保持不变。");
  // Of seven reasons the first five are told. With an undo the toast gets 15 seconds, a partial
  // result without one gets 5, and a full success without one sets no duration.
  toast({
    title,
    description: inSentences(summary, ...reasons.slice(0, MOST_REASONS), warning),
    variant: isPartial ? "destructive" : "success",
    ...(undo
      ? {
          duration: UNDO_MS,
          action: { label: i18n.t("kivcode:keywordSearch.undoReplace", "撤销替换"), onClick: undo },
        }
      : isPartial && { duration: PARTIAL_MS }),
  });
}

/**
 * How to take back what was replaced in these files. One that somebody has written to since stays as it is, and the
 * person hears its name. False when it failed, and may be tried again.
 */
async function rememberReplaced(
  rootPath: string,
  commitHash: string,
  files: readonly string[],
): Promise<(() => Promise<boolean>) | undefined> {
  const checkpoint = norvane()?.checkpoint;
  // The checkpoint calls take paths below the folder; a file outside of it has none and is
  // dropped.
  const paths = files.flatMap((file) => pathBelow(rootPath, file) ?? []);
  const replaced = await checkpoint?.writeTree?.(rootPath, paths);
  // Without this state, later writing couldn't be told from the replacement, so no undo is
  // offered.
  if (!checkpoint || !replaced?.success || !replaced.treeHash) return undefined;
  const treeHash = replaced.treeHash;
  // Compares the files now with their state right after the replacement. If a.ts and b.ts were
  // replaced and b.ts was edited since, the diff names b.ts; only a.ts goes back to commitHash,
  // and b.ts is returned as left alone.
  const takeBack = async () => {
    const now = await succeeded(checkpoint.writeTree?.(rootPath, paths));
    const { files: others = [] } = await succeeded(
      checkpoint.diffSummary?.(rootPath, now.treeHash!, treeHash),
    );
    const isChanged = new Set(others.map(({ file }) => file));
    const returning = paths.filter((path) => !isChanged.has(path));
    if (returning.length > 0) await succeeded(checkpoint.restore?.(rootPath, commitHash, returning));
    return [...isChanged];
  };
  return async () => {
    const undoFailed = i18n.t("kivcode:keywordSearch.undoFailed", "撤销替换失败");
    try {
      const left = await takeBack();
      const description =
        left.length > 0
          ? i18n.t("kivcode:keywordSearch.undoLeft", {
              files: listed(left.map(fileNameOf).slice(0, MOST_REASONS)),
              defaultValue: "之后改过，保持不变：{{files}}",
            })
          : undefined;
      toast({
        title:
          left.length === paths.length
            ? undoFailed
            : i18n.t("kivcode:keywordSearch.undoSuccess", "已撤销替换"),
        description,
        variant: left.length > 0 ? "warning" : "success",
      });
      // Files left as they are don't count as a failure; only an error makes executeReplace offer
      // the undo again.
      return true;
    } catch (error) {
      log.error("撤销替换失败", (error as Error).name);
      toast({ title: undoFailed, description: (error as Error).message, variant: "destructive" });
      return false;
    }
  };
}

async function succeeded<Answer extends CheckpointResult>(
  asked: Promise<Answer> | undefined,
): Promise<Answer> {
  const answer = await asked;
  // A bridge without the function gives undefined, which fails here like an unsuccessful answer.
  // If the state or the diff can't be had, takeBack thus ends before it restores anything.
  if (!answer?.success) throw new Error(answer?.error);
  return answer;
}
