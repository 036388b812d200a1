/*
 * Loads the line diff of one file and shows it as rows, or as a remark while it loads, when it
 * fails or when there are no rows. The memoised request starts each load; its result goes into the
 * state and, as a short report, to the parent. Texts given by props are compared directly, else
 * both sides come through the shared cache. Answers to a request that has been replaced are
 * dropped.
 */
import { TriangleAlert } from "lucide-react";
import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { compareTexts } from "./compareTexts.ts";
import { DiffRows, ROW_PX } from "./diffRows.tsx";
import { type CachedDiffRequest, type DiffMode, lineDiffOf, loadDiffSidesCached } from "./diffSides.ts";
import { type LineDiffResult, NO_LINE_DIFF } from "./lineDiff.ts";

export interface DiffReport {
  hasChanges: boolean;
  insertions: number;
  deletions: number;
}

export interface StaticUnifiedFileDiffProps {
  rootPath: string;
  /** The file's whole path. */
  filePath: string;
  relativePath: string;
  /** The file's former path below the root, where it was called otherwise before. */
  formerPath?: string | undefined;
  /** Whether the file is new: the last commit hasn't got it. */
  isNew?: boolean | undefined;
  /**
   * Another number makes the cache read the file again; the same one reuses what it holds.
   */
  contentRevision?: number | undefined;
  /** Whether somebody looks at the file, or looks for something in it. */
  priority?: boolean;
  diffMode?: DiffMode | undefined;
  commitHash?: string | undefined;
  baseCommitHash?: string | undefined;
  /** The text in place of what git and the disk hold. */
  leftText?: string | undefined;
  rightText?: string | undefined;
  highlightRowId?: string | null | undefined;
  highlightRequestId?: number | undefined;
  query?: string | undefined;
  /**
   * Called after each load that counts, and with zeros after a failure if no diff has been shown
   * yet. A later failure isn't reported.
   */
  onDiffReady?: (report: DiffReport) => void;
}

const log = createLogger("StaticUnifiedFileDiff");

/** What has changed in a file, to read. While it is read anew, what it was stays. */
export function StaticUnifiedFileDiff(props: StaticUnifiedFileDiffProps) {
  const { rootPath, filePath, relativePath, formerPath, isNew, contentRevision = 0 } = props;
  const { diffMode = "head", commitHash, baseCommitHash, leftText, rightText } = props;
  const { t } = useTranslation("context");
  const [diff, setDiff] = useState<LineDiffResult>();
  const [error, setError] = useState<string>();

  // Its identity starts the effect, so a new field that affects the result must also stand in the
  // dependency list, or its change loads nothing.
  const request = useMemo(
    () => ({
      rootPath,
      filePath,
      relativePath,
      formerPath,
      isNew,
      contentRevision,
      diffMode,
      commitHash,
      baseCommitHash,
      leftText,
      rightText,
    }),
    [
      rootPath,
      filePath,
      relativePath,
      formerPath,
      isNew,
      contentRevision,
      diffMode,
      commitHash,
      baseCommitHash,
      leftText,
      rightText,
    ],
  );
  // whoever only looks closer reads nothing anew
  const load = useEffectEvent(({ leftText: left, rightText: right, ...sides }: typeof request) => {
    // One given text is enough to leave git and the disk alone; the missing one counts as empty.
    if (left !== undefined || right !== undefined) return compareTexts(left ?? "", right ?? "", relativePath);
    return readLineDiff({ ...sides, priority: props.priority ?? false });
  });
  // Passes on three fields and not the rows. As an effect event it calls the latest onDiffReady,
  // so a parent may pass a new function with each render without a new load.
  const report = useEffectEvent(({ hasChanges, insertions, deletions }: DiffReport) =>
    props.onDiffReady?.({ hasChanges, insertions, deletions }),
  );
  // An earlier diff stays in place and the failure is merely logged. Setting the error would hide
  // that diff, as the error is drawn first.
  const fail = useEffectEvent((reason: unknown) => {
    const message = reason instanceof Error ? reason.message : String(reason);
    if (diff) return log.warn("static diff refresh failed", { filePath, error: message });
    setError(message);
    report(NO_LINE_DIFF);
  });
  useEffect(() => {
    let isOver = false;
    load(request).then(
      (result) => {
        if (isOver) return;
        // A success after a failure must clear the error, or the new diff would stay hidden behind
        // it.
        setError(undefined);
        setDiff(result);
        report(result);
      },
      (reason) => !isOver && fail(reason),
    );
    return () => {
      isOver = true;
    };
  }, [request]);

  if (error)
    return (
      <Remark>
        <TriangleAlert size={14} aria-hidden className="shrink-0 text-warning-mark" />
        {error}
      </Remark>
    );
  if (!diff)
    return (
      <Remark>
        <Spinner size={14} />
        {t("codeWorkspace.loading", "读取变更…")}
      </Remark>
    );
  // Must come before the check for empty rows: a change of mode has none either and would get the
  // general remark.
  if (diff.modeChange)
    return (
      <Remark>
        {t("codeWorkspace.modeChange", "文件权限：{{oldMode}} → {{newMode}}", {
          oldMode: diff.modeChange.oldMode ?? "–",
          newMode: diff.modeChange.newMode ?? "–",
        })}
      </Remark>
    );
  // Holds for equal texts, but also for binary files and for texts too different to be compared,
  // where hasChanges is true.
  if (diff.rows.length === 0)
    return (
      <Remark>
        {t("codeWorkspace.fileNoLineDiffInline", "此文件没有可展示的行级 Diff。", { file: relativePath })}
      </Remark>
    );
  // Keeps room for up to eight rows: 3 rows give 54 pixels, 20 give 144.
  return (
    <div style={{ minHeight: Math.min(diff.rows.length, 8) * ROW_PX }}>
      <DiffRows
        rows={diff.rows}
        filePath={filePath}
        highlightRowId={props.highlightRowId}
        highlightRequestId={props.highlightRequestId}
        query={props.query}
      />
    </div>
  );
}

/**
 * The relative path is split off because the cache request doesn't use it; the comparison does.
 * Without a root or a file the answer is no change, not an error.
 */
async function readLineDiff({ relativePath, ...request }: CachedDiffRequest & { relativePath: string }) {
  if (!request.rootPath || !request.filePath) return NO_LINE_DIFF;
  // The cache hands out the same sides object for an unchanged state, and lineDiffOf keeps its
  // result by that object, so several views share one comparison.
  return lineDiffOf(await loadDiffSidesCached(request), relativePath);
}

export const Remark = ({ children }: { children: React.ReactNode }) => (
  <p className="flex min-h-10 items-center gap-2 px-4 py-2 text-sm text-muted">{children}</p>
);
