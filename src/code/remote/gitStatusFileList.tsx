/*
 * Draws a capped list of changed files, of which one at a time can be open. The open row mounts a
 * preview that asks the device for that file's diff and colours it line by line. Since the preview
 * exists only while its row is open, no diff is requested for the other rows.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitStatusFile } from "#protocol/api/folderQuery.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { ChangedLineCount, GitLetter } from "../git/marks.tsx";
import { remoteDiffQuery } from "./queries.ts";

const MOST_SHOWN = 20;

export interface GitStatusFileListProps {
  spaceId: string;
  files: readonly GitStatusFile[];
  /** The number of all files, with those that aren't in the list. */
  totalCount: number;
}

/** Changed files on another device; pressed, one shows what has changed in it. */
export function GitStatusFileList({ spaceId, files, totalCount }: GitStatusFileListProps) {
  const { t } = useTranslation("space");
  // Holds one key, so opening a row closes the one before, and pressing the open row clears it.
  const [openKey, setOpenKey] = useState<string>();
  const shown = files.slice(0, MOST_SHOWN);
  // Counts from the total, not from the list: with 35 files in all, 30 of them in the list and 20
  // shown, it says 15.
  const remaining = totalCount - shown.length;
  return (
    <div className="max-h-75 overflow-y-auto">
      {shown.map((file) => {
        const { path, status, is_staged, lines_added = 0, lines_removed = 0 } = file;
        // A file with both staged and unstaged changes can be listed twice under one path. The
        // flag keeps the two apart, as in "a.ts:true" and "a.ts:false", for React and for what is
        // open.
        const key = `${path}:${is_staged}`;
        const isOpen = key === openKey;
        return (
          <div key={key}>
            <button
              type="button"
              // git knows nothing yet with which it could be compared
              disabled={status === "?"}
              aria-expanded={status === "?" ? undefined : isOpen}
              onClick={() => setOpenKey(isOpen ? undefined : key)}
              className={cx(
                "flex h-7 w-full items-center gap-2 rounded-control px-2 text-left enabled:hover:bg-hover",
                isOpen && "bg-selected",
              )}
            >
              <GitLetter letter={status} />
              <span title={path} className="min-w-0 flex-1 truncate">
                {path}
              </span>
              <ChangedLineCount added={lines_added} deleted={lines_removed} />
            </button>
            {isOpen && <GitStatusDiffPreview spaceId={spaceId} file={file} />}
          </div>
        );
      })}
      {remaining > 0 && (
        <p className="px-2 py-1 text-sm text-muted">
          {t("gitStatus.moreFiles", "+{{count}} 个文件", { count: remaining })}
        </p>
      )}
    </div>
  );
}

function GitStatusDiffPreview({ spaceId, file }: { spaceId: string; file: GitStatusFile }) {
  const { t } = useTranslation("space");
  const { data: diff, isPending } = useQuery(remoteDiffQuery(spaceId, file.path, file.is_staged));
  if (isPending)
    return (
      <p className="flex items-center gap-2 p-2 text-sm text-muted">
        <Spinner size={12} />
        {t("gitStatus.loadingDiff", "加载差异中...")}
      </p>
    );
  // Reached by an empty diff and by a failed request alike, since both leave nothing to show.
  if (!diff) return <p className="p-2 text-sm text-muted">{t("gitStatus.noDiff", "无差异数据")}</p>;
  return (
    <pre
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- what is too wide or long scrolls by keys, too
      tabIndex={0}
      className="my-1 max-h-50 overflow-auto rounded-control border border-line bg-sunken p-2 font-mono text-sm"
    >
      {diff
        .replace(/\n$/, "")
        .split("\n")
        .map((line, at) => (
          <div key={at} className={cx("w-max min-w-full", toneOf(line))}>
            {line || " "}
          </div>
        ))}
    </pre>
  );
}

function toneOf(line: string): string | undefined {
  // The lookahead keeps the header "+++ b/a.ts" from looking like an added line, while "+const a"
  // turns green. The next test does the same for "---".
  if (/^\+(?!\+\+)/.test(line)) return "text-success";
  if (/^-(?!--)/.test(line)) return "text-danger";
  return /^(@@|diff|index)/.test(line) ? "text-muted" : undefined;
}
