/*
 * Shows the branch and line counts of a workspace's git status, which comes from a polled query,
 * and wraps them in a popover with the file list when there are files to show. The end of a run in
 * the session beside it invalidates what was read of that workspace, so the card and an open list
 * follow the agent's work.
 */
import { useQuery } from "@tanstack/react-query";
import { ChevronDown, GitBranch } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { GitStatusFileList } from "./gitStatusFileList.tsx";
import { refreshRemoteFolder, remoteStatusQuery } from "./queries.ts";

export interface GitStatusCardProps {
  spaceId: string;
  /** The conversation beside it: when its agent has done something, all that shows of the folder is read anew. */
  sessionId: string | null;
}

/** Branch and changes of a workspace on another device; pressed, it shows the changed files. */
export default function GitStatusCard({ spaceId, sessionId }: GitStatusCardProps) {
  const { t } = useTranslation(["space", "context"]);
  const { data: status, isError } = useQuery(remoteStatusQuery(spaceId));
  const isBusy = useSessionBusy(sessionId);
  const wasBusy = useRef(isBusy);
  // Only the step from busy to idle refreshes. The ref holds what the last run of the effect saw,
  // so a card that mounts beside an idle session asks for nothing more than its own query does.
  useEffect(() => {
    if (wasBusy.current && !isBusy) void refreshRemoteFolder(spaceId);
    wasBusy.current = isBusy;
  }, [isBusy, spaceId]);

  // nobody knows how it is on a device that doesn't answer
  if (isError || !status?.is_repo) return null;
  const { is_dirty, files, total_file_count, ahead_count: ahead, behind_count: behind } = status;
  const name = status.branch ?? t("gitStatus.detached", "已分离");
  // A dirty status can come with an empty list; then the counts still show, but the button stays
  // disabled and gets no popover.
  const hasFiles = is_dirty && files.length > 0;
  const header = (
    <Button
      variant="quiet"
      size="small"
      icon={<GitBranch size={14} />}
      aria-label={labelled(t("context:codeWorkspace.changes", "更改"), name)}
      disabled={!hasFiles}
      className="min-w-6 shrink px-2 disabled:opacity-100"
    >
      <span className="max-w-40 truncate @max-[36rem]/strip:max-w-24 @max-[24rem]/strip:hidden">{name}</span>
      <span className="flex shrink-0 gap-1 text-xs tabular-nums @max-[36rem]/strip:hidden">
        {is_dirty ? (
          <>
            <Count sign="+" count={status.staged_lines_added + status.unstaged_lines_added} />
            <Count sign="−" count={status.staged_lines_removed + status.unstaged_lines_removed} />
          </>
        ) : (
          <span className="text-success">✓</span>
        )}
        {ahead > 0 && <span>↑{ahead}</span>}
        {behind > 0 && <span>↓{behind}</span>}
      </span>
      {hasFiles && <ChevronDown size={14} aria-hidden />}
    </Button>
  );
  if (!hasFiles) return header;
  return (
    <Popover>
      <PopoverTrigger>{header}</PopoverTrigger>
      <PopoverContent align="end" className="w-96 p-1">
        <GitStatusFileList spaceId={spaceId} files={files} totalCount={total_file_count} />
      </PopoverContent>
    </Popover>
  );
}

const EMPHASIS_MS = 1_500;

/** A number that stands out for a moment when it has changed. */
function Count({ sign, count }: { sign: "+" | "−"; count: number }) {
  const [settled, setSettled] = useState(count);
  // When 3 becomes 5, settled stays 3 for 1.5 seconds and the number is bold for so long. Another
  // change in that time clears the timer and starts the wait again.
  useEffect(() => {
    const timer = setTimeout(() => setSettled(count), EMPHASIS_MS);
    return () => clearTimeout(timer);
  }, [count]);
  // Stands after the hooks, which must run on every render. As the component stays mounted at 0,
  // settled is 0 too, and a step from 0 to 4 stands out like any other.
  if (count === 0) return null;
  return (
    <span className={cx(sign === "+" ? "text-success" : "text-danger", settled !== count && "font-semibold")}>
      {sign}
      {count}
    </span>
  );
}
