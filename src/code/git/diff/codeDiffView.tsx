/*
 * Loads both sides of one changed file, compares them and picks how to show the result: a remark,
 * plain diff rows or the merged view. The effect stores sides and diff together and reports the
 * diff to the parent; rendering depends on that state alone.
 */
import { TriangleAlert } from "lucide-react";
import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { fileNameOf } from "#src/services/paths.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { normalizeLineEndings } from "../../editor/lineEnds.ts";
import { DiffRows } from "./diffRows.tsx";
import { type CachedDiffRequest, type DiffSides, lineDiffOf, loadDiffSidesCached } from "./diffSides.ts";
import { type LineDiffResult } from "./lineDiff.ts";
import { type DiffReport, Remark } from "./staticUnifiedFileDiff.tsx";

const MergedTexts = late(() => import("./mergedTexts.tsx"));

export interface KivCodeDiffViewProps extends Omit<CachedDiffRequest, "priority"> {
  /** The file's path below the root. */
  relativePath: string;
  onStats?: (report: DiffReport) => void;
}

interface Loaded {
  sides: DiffSides;
  diff: LineDiffResult;
}

/** One changed file with all the room of its pane. */
export function KivCodeDiffView({ onStats, relativePath: path, ...request }: KivCodeDiffViewProps) {
  const { t } = useTranslation("context");
  const [loaded, setLoaded] = useState<Loaded>();
  const [error, setError] = useState<string>();
  // The rest object is new on each render and would restart the effect every time. Its JSON
  // changes just when a field does, and the effect parses the request back from it.
  const key = JSON.stringify(request);
  // As an effect event this calls the latest onStats without making it a dependency, so a new
  // callback doesn't load the file again.
  const tell = useEffectEvent((next: Loaded) => {
    setLoaded(next);
    setError(undefined);
    onStats?.(next.diff);
  });
  useEffect(() => {
    // Set on cleanup, so an answer for an earlier request or an unmounted view is dropped.
    let isOver = false;
    const load = async () => {
      const sides = await loadDiffSidesCached({ ...(JSON.parse(key) as CachedDiffRequest), priority: true });
      const diff = await lineDiffOf(sides, path);
      if (!isOver) tell({ sides, diff });
    };
    load().catch((reason: Error) => !isOver && setError(reason.message));
    return () => {
      isOver = true;
    };
  }, [key, path]);
  const texts = useMemo(
    () => loaded && [loaded.sides.left, loaded.sides.right].map(normalizeLineEndings),
    [loaded],
  );

  // If a reload fails after an earlier success, the diff already loaded stays in view.
  if (error && !loaded)
    return (
      <Remark>
        <TriangleAlert size={14} aria-hidden className="shrink-0 text-warning-mark" />
        {error}
      </Remark>
    );
  if (!loaded || !texts) return <Spinner late size={20} className="m-auto text-muted" />;
  // An added file has an empty left side and a deleted one an empty right side; both go to the
  // rows below.
  const [left = "", right = ""] = texts;
  if (loaded.sides.isBinary || !loaded.diff.hasChanges)
    return (
      <Remark>
        {t("codeWorkspace.fileNoLineDiffInline", "此文件没有可展示的行级 Diff。", { file: path })}
      </Remark>
    );
  // one side has nothing to stand beside
  if (!left || !right)
    return (
      <div className="min-h-0 flex-1 overflow-y-auto">
        <DiffRows rows={loaded.diff.rows} filePath={request.filePath} />
      </div>
    );
  return (
    <LateParts fallback={<Spinner late size={20} className="m-auto text-muted" />}>
      <MergedTexts left={left} right={right} name={fileNameOf(path)} />
    </LateParts>
  );
}
