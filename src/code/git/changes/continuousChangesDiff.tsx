/*
 * Draws the changed files as one scrolling column of sections, each with a sticky header and,
 * unless collapsed, its diff or a remark. The caller owns what is collapsed, selected and searched
 * for, and gets the toggles back by path. What finished diffs report is kept above the sections,
 * by path, so it doesn't depend on a section staying mounted. The virtual list starts from
 * estimated heights, since a diff's real height isn't known before it is drawn.
 */
import { ChevronDown, ChevronRight } from "lucide-react";
import { type ReactNode, type Ref, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { ROW_PX } from "../diff/diffRows.tsx";
import { type DiffReport, Remark, StaticUnifiedFileDiff } from "../diff/staticUnifiedFileDiff.tsx";
import { ChangedLineCount, GitLetter } from "../marks.tsx";
import { diffRequestOf, type ShownChange } from "./changedFiles.ts";

interface SearchTarget {
  path: string;
  rowId: string;
  /**
   * Passed on with the row, so that a repeated request for the same row can be told from the one
   * before.
   */
  requestId: number;
}

export interface ContinuousChangesDiffProps {
  rootPath: string;
  files: readonly ShownChange[];
  selectedPath: string | null;
  /**
   * Holds paths; a file that isn't in it is open.
   */
  collapsed: ReadonlySet<string>;
  onToggle: (path: string) => void;
  searchTarget: SearchTarget | undefined;
  query: string;
  /** What can be done with a file; shows under the pointer, at the end of its line. */
  renderActions: (file: ShownChange) => ReactNode;
  listRef: Ref<VirtualListHandle>;
  scrollerRef: Ref<HTMLDivElement>;
}

/**
 * The 34 px of the header and the section's two borders of 1 px each.
 */
const HEADER_PX = 36;

/** About how high a file's changes are before anybody has seen them. */
function estimateDiffSectionHeight({ added, deleted }: Pick<ShownChange, "added" | "deleted">): number {
  // Fewer than 8 changed lines count as 8, which also covers files whose counts are still 0.
  const height = Math.max(added + deleted, 8) * ROW_PX + 48;
  // Keeps the guess between 160 and 720 px, so one huge file doesn't distort the scroll bar before
  // it is drawn.
  return Math.min(Math.max(height, 160), 720);
}

/** The changes of all files below each other; only those near the eye are read. */
export function ContinuousChangesDiff(props: ContinuousChangesDiffProps) {
  const { files, collapsed, listRef, scrollerRef } = props;
  // what git doesn't count is known once it has been compared
  const [reports, setReports] = useState<Readonly<Record<string, DiffReport>>>({});
  // Reports are merged by an updater function, because several sections may finish before the next
  // render and each must keep the others' entries.
  return (
    <VirtualList
      items={files}
      keyOf={({ path }) => path}
      rowHeight={(file) => (collapsed.has(file.path) ? HEADER_PX : estimateDiffSectionHeight(file))}
      wholeUpTo={0}
      overscan={1}
      listRef={listRef}
      scrollerRef={scrollerRef}
      className="flex-1"
      listClassName="pb-6"
    >
      {(file) => (
        <DiffSection
          {...props}
          file={file}
          report={reports[file.path]}
          onReport={(report) => setReports((known) => ({ ...known, [file.path]: report }))}
        />
      )}
    </VirtualList>
  );
}

interface DiffSectionProps extends ContinuousChangesDiffProps {
  file: ShownChange;
  /**
   * Undefined until the diff of this file has been ready once.
   */
  report: DiffReport | undefined;
  onReport: (report: DiffReport) => void;
}

function DiffSection({
  rootPath,
  file,
  report,
  selectedPath,
  collapsed,
  onToggle,
  searchTarget,
  query,
  renderActions,
  onReport,
}: DiffSectionProps) {
  const { t } = useTranslation("context");
  // `withoutLines` says why there is no diff to draw and is checked first. A missing
  // `contentRevision` then shows the loading remark, and only a file that passes both checks gets
  // its diff mounted.
  const { path, status, from, withoutLines, contentRevision } = file;
  const isCollapsed = collapsed.has(path);
  const isSelected = path === selectedPath;
  // Only the section that holds the hit gets the target; it is then read with priority, as the
  // selected one is.
  const target = searchTarget?.path === path ? searchTarget : undefined;
  // Shared by the chevron and the path. The path is left out of the tab order, so the keyboard
  // meets the toggle once per file.
  const toggle = () => onToggle(path);
  // Git's own counts win. A file with 0 added and 0 deleted whose diff reports 12 insertions shows
  // 12; before that report it shows its zeros.
  const counts =
    file.added + file.deleted > 0 || !report ? file : { added: report.insertions, deleted: report.deletions };
  // The right-to-left span cuts an overlong path at its beginning, so the file name stays visible,
  // and the inner `bdi` keeps the path itself in reading order.
  return (
    <section aria-label={path} className="-mt-px border-y border-line">
      <header
        className={cx(
          "group/file sticky top-0 z-1 flex h-[34px] items-center gap-1 bg-surface pr-4 pl-2",
          isSelected && "bg-linear-[hsl(var(--selected))_0_0]",
          !isCollapsed && "shadow-[0_1px_0_hsl(var(--border))]",
        )}
      >
        <IconButton
          size="small"
          aria-expanded={!isCollapsed}
          label={
            isCollapsed
              ? t("codeWorkspace.expandFileDiff", "展开文件 Diff")
              : t("codeWorkspace.collapseFileDiff", "收起文件 Diff")
          }
          onClick={toggle}
        >
          {isCollapsed ? <ChevronRight size={14} /> : <ChevronDown size={14} />}
        </IconButton>
        <button
          type="button"
          tabIndex={-1}
          title={from ? `${from} → ${path}` : path}
          onClick={toggle}
          className="flex min-w-0 flex-1 items-center gap-2 rounded-control text-left"
        >
          {/* the end of a path says most */}
          <span dir="rtl" className="truncate font-semibold">
            <bdi dir="ltr">{path}</bdi>
          </span>
          <ChangedLineCount {...counts} />
          {from && <span className="truncate text-sm text-muted">← {from}</span>}
        </button>
        <span className="hidden shrink-0 group-focus-within/file:flex group-hover/file:flex">
          {renderActions(file)}
        </span>
        <GitLetter letter={status} />
      </header>
      {!isCollapsed &&
        (withoutLines ? (
          <Remark>
            {withoutLines === "moved"
              ? t("codeWorkspace.movedFrom", "从 {{from}} 移来，内容没有改动", { from })
              : withoutLines === "binary"
                ? t("codeWorkspace.noTextToCompare", "没有可以比较的文本")
                : t(
                    "codeWorkspace.agentOpUnreadable",
                    "该文件无法可靠还原（快照不连续、二进制、超限或缺少冻结补丁），不会用当前磁盘内容补猜。",
                  )}
          </Remark>
        ) : contentRevision === undefined ? (
          <Remark>{t("codeWorkspace.loading", "读取变更…")}</Remark>
        ) : (
          <StaticUnifiedFileDiff
            {...diffRequestOf(rootPath, file)}
            priority={isSelected || target !== undefined}
            highlightRowId={target?.rowId}
            highlightRequestId={target?.requestId}
            query={query}
            onDiffReady={onReport}
          />
        ))}
    </section>
  );
}
