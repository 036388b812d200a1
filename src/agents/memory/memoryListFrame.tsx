/*
 * Chooses what stands in the place of a list of notes: a failure with a retry, a spinner, an empty
 * state, or the notes with a button for more. The caller draws the notes through children and
 * supplies the wording, while the state comes from one shared list object.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { MemoryRecord } from "#protocol/api/memory.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { ForgetDialog } from "./memoryActions.tsx";
import type { AgentMemoryList } from "./useAgentMemoryList.ts";

interface MemoryListFrameProps {
  list: AgentMemoryList;
  texts: Record<"failed" | "empty" | "emptyHint" | "forget", string>;
  children: (memos: readonly MemoryRecord[]) => ReactNode;
}

/** What stands around a list of notes, or in its place. */
export function MemoryListFrame({ list, texts, children }: MemoryListFrameProps) {
  const { t } = useTranslation("agentMemory");
  const { memos, loadError, hasMore, isLoadingMore, loadMore } = list;
  // Goes before the check for missing notes, as both hold after a failed first load and the
  // spinner would otherwise turn forever. The list reports loadError only while it has no data, so
  // a failed later read leaves the notes standing.
  if (loadError)
    return (
      <EmptyState
        className="py-6"
        title={texts.failed}
        description={<span title={loadError}>{loadError}</span>}
        action={<Button onClick={list.reload}>{t("actions.retry", "重试")}</Button>}
      />
    );
  if (!memos)
    return (
      <div className="flex justify-center py-6">
        <Spinner />
      </div>
    );
  if (memos.length === 0)
    return <EmptyState className="py-6" title={texts.empty} description={texts.emptyHint} />;
  return (
    <>
      {children(memos)}
      {hasMore && (
        <div className="flex justify-center border-t border-line py-2">
          <Button size="small" variant="ghost" loading={isLoadingMore} onClick={() => void loadMore()}>
            {t("actions.loadMore", "加载更多")}
          </Button>
        </div>
      )}
      <ForgetDialog list={list} title={texts.forget} />
    </>
  );
}
