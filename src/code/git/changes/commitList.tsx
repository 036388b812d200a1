/*
 * Loads a repository's commits page by page and draws them as a virtualized timeline. The hook
 * holds the loaded commits and offers a function for older ones only as long as the last page came
 * full; the list takes both and puts a button after its rows. The selection belongs to the caller:
 * a row passes its click up, and the list adds whether a modifier key was held. A failed first
 * read ends up in the returned `error`, a failed later one in a toast.
 */
import { type MouseEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitCommit } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { HoverCard } from "#src/ui/hoverCard.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { formatGitError } from "../gitErrors.ts";

/**
 * The request carries only `skip`, so this has to match the number of commits that the host
 * returns per call. If the host sent fewer per page, no page would count as full and the button
 * for older commits would not appear.
 */
const PAGE = 100;

/** The commits that led here, the newest first; read again when the last one is another. */
export function useCommits(rootPath: string, head: string | null, enabled: boolean) {
  // Undefined until the first read has succeeded, which differs from an empty list.
  const [commits, setCommits] = useState<readonly GitCommit[]>();
  const [hasMore, setHasMore] = useState(false);
  const [error, setError] = useState<unknown>();
  useEffect(() => {
    // While disabled nothing is read, but commits from an earlier read stay in the state.
    if (!enabled) return undefined;
    // Belongs to this run of the effect alone, so a slow answer for a former path or head can't
    // overwrite the newer one.
    let isOver = false;
    readCommits(rootPath, head).then(
      (found) => {
        if (isOver) return;
        setCommits(found);
        // With exactly 100 commits in all the button still shows; the next read then finds none
        // and takes it away.
        setHasMore(found.length === PAGE);
        setError(undefined);
      },
      (reason: unknown) => !isOver && setError(reason),
    );
    return () => {
      isOver = true;
    };
  }, [rootPath, head, enabled]);
  const loadMore = async () => {
    // Remembers the very array that was shown at the press. The update below compares by identity,
    // so older commits are appended only to the list they were read for.
    const shown = commits;
    // The number of shown commits is the offset: after one full page it is 100. The catch turns a
    // failure into `undefined`, so the list and its button stay and the press can be repeated.
    const older = await readCommits(rootPath, head, shown?.length ?? 0).catch((reason: unknown) => {
      toast.error(formatGitError(reason));
      return undefined;
    });
    if (!older) return;
    // somebody has committed meanwhile
    setCommits((known) => (known === shown ? [...(known ?? []), ...older] : known));
    setHasMore(older.length === PAGE);
  };
  return { commits, error, loadMore: hasMore ? loadMore : undefined };
}

async function readCommits(rootPath: string, head: string | null, skip = 0): Promise<readonly GitCommit[]> {
  // Without a head there is nothing to list, and the host isn't asked.
  if (head === null) return [];
  const found = await norvane()?.git?.listCommits?.(rootPath, { skip });
  // A missing bridge, git or method gives `undefined` and becomes a plain error. An unsuccessful
  // answer is thrown as it is, so that its details reach the caller.
  if (!found?.success) throw found ?? new Error("no git");
  return found.commits;
}

export interface CommitListProps {
  commits: readonly GitCommit[];
  /** The selected commit, or two that are compared. */
  selected: readonly string[];
  /** Selects a commit. With `isSecond` it is compared with the one chosen before. */
  onSelect: (commit: GitCommit, isSecond: boolean) => void;
  /**
   * Undefined hides the button.
   */
  loadMore: (() => Promise<void>) | undefined;
}

export function CommitList({ commits, selected, onSelect, loadMore }: CommitListProps) {
  const { t } = useTranslation("kivcode");
  // Arrow keys find the rows by their test id, so that attribute must stay on the button of each
  // row. Ctrl, Meta and Shift all count as choosing a second commit.
  return (
    <VirtualList
      items={commits}
      keyOf={({ hash }) => hash}
      rowHeight={52}
      role="list"
      aria-label={t("gitHistory.title", "提交历史")}
      onKeyDown={(event) => moveFocusByArrows(event, "[data-testid=git-history-item]")}
      className="flex-1 px-2 pt-1 pb-4"
      after={
        loadMore && (
          <Button variant="quiet" size="small" className="ml-6" onClick={() => void loadMore()}>
            {t("gitHistory.more", "显示更早的提交")}
          </Button>
        )
      }
    >
      {(commit, index) => (
        <GitHistoryItem
          commit={commit}
          isSelected={selected.includes(commit.hash)}
          isFirst={index === 0}
          isLast={index === commits.length - 1}
          onSelect={(event) => onSelect(commit, event.ctrlKey || event.metaKey || event.shiftKey)}
        />
      )}
    </VirtualList>
  );
}

interface GitHistoryItemProps {
  commit: GitCommit;
  isSelected: boolean;
  isFirst: boolean;
  isLast: boolean;
  onSelect: (event: MouseEvent) => void;
}

/**
 * Each row draws its own piece of the vertical line from edge to edge, so that neighbours join up.
 * The first row starts it further down, the last one ends it early, and a lone commit has none.
 * The row shows just the first ref and truncates long texts; the hover card has them in full.
 */
function GitHistoryItem({ commit, isSelected, isFirst, isLast, onSelect }: GitHistoryItemProps) {
  const { i18n } = useTranslation();
  const { hash, shortHash, subject, authorName, authoredAt, refs } = commit;
  const when = formatMoment(authoredAt, i18n.language);
  const short = shortHash.slice(0, 7);
  return (
    <HoverCard
      side="right"
      content={
        <div className="flex flex-col gap-1 text-sm">
          <b className="text-base font-semibold break-words">{subject}</b>
          <span className="text-muted">
            {authorName} · {when}
          </span>
          <span className="font-mono text-xs text-muted">{short}</span>
          {refs.length > 0 && <span className="break-words">{refs.map(({ name }) => name).join(", ")}</span>}
        </div>
      }
    >
      <button
        type="button"
        data-testid="git-history-item"
        data-hash={hash}
        aria-current={isSelected || undefined}
        aria-label={[subject, authorName, when].filter(Boolean).join(" · ")}
        onClick={onSelect}
        className={cx(
          "relative flex w-full gap-2 rounded-control px-2 py-1.5 text-left",
          isSelected ? "bg-selected" : "hover:bg-hover",
        )}
      >
        <span
          aria-hidden
          className={cx(
            "absolute left-[15.5px] w-px bg-line-strong",
            isFirst ? "top-4" : "top-0",
            isLast ? "h-4" : "bottom-0",
            isFirst && isLast && "hidden",
          )}
        />
        <span aria-hidden className="relative flex size-4 shrink-0 items-center justify-center pt-1">
          <span className="size-[7px] rounded-full bg-muted" />
        </span>
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1">
            <span className="truncate">{subject}</span>
            {refs[0] && <Badge className="ml-auto max-w-24 shrink-0 truncate">{refs[0].name}</Badge>}
          </span>
          <span className="flex items-center gap-2 text-sm text-muted">
            <span className="min-w-0 flex-1 truncate">{authorName}</span>
            <span className="text-xs text-faint tabular-nums">{short}</span>
          </span>
        </span>
      </button>
    </HoverCard>
  );
}
