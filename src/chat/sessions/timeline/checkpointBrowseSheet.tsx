/*
 * Shows a workspace's snapshots page by page in a sheet, and lets a person open the conversation
 * behind one or restore its files. The pages come from an infinite query, are flattened and
 * filtered, and become one entry each. Opening works out a target from the row, asks the server
 * for more if no message is known, and closes the sheet only once the conversation was entered.
 * Restoring just remembers the chosen snapshot, which brings up the dialog.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { SPACE_CHECKPOINT, type SpaceCheckpoint } from "#protocol/api/checkpoint.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { TimelineEntry } from "#src/ui/timeline.tsx";
import { toast } from "#src/ui/toast.tsx";
import { ChangedLines } from "../changedLines.tsx";
import { enterChatSession } from "../enterSession.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import { RestoreFilesDialog } from "./restoreFilesDialog.tsx";
import { isNavigableCheckpoint, resolveCheckpointNavigationTarget } from "./checkpointTarget.ts";

/**
 * Serves as the limit of a request and as the step of the offset; the two must stay equal, or rows
 * would be skipped or repeated.
 */
const PAGE = 20;

export interface CheckpointBrowseSheetProps {
  space: { id: string; name: string };
  onClose: () => void;
}

/** What the workspace's files were, and where it came from: each moment leads to its conversation, or comes back. */
export default function CheckpointBrowseSheet({ space, onClose }: CheckpointBrowseSheetProps) {
  const { t } = useTranslation("chat");
  // The key holds the space's id, so each space has its own pages. As the data counts as stale at
  // once, opening the sheet again asks the server anew, while cached pages can already show.
  const { data, isError, refetch, fetchNextPage, hasNextPage, isFetchingNextPage } = useInfiniteQuery({
    queryKey: ["space-checkpoints", space.id],
    queryFn: ({ pageParam: offset }) =>
      apiService.call(SPACE_CHECKPOINT.LIST(space.id), { query: { limit: PAGE, offset } }),
    initialPageParam: 0,
    // With a total of 45, one page gives offset 20 and two give 40; after three, 60 is not below
    // 45, and undefined ends the list. It counts pages, not visible entries, since the filter
    // below may drop some and would shift the offset.
    getNextPageParam: ({ total }, pages) => (pages.length * PAGE < total ? pages.length * PAGE : undefined),
    staleTime: 0,
  });
  // Stays undefined until the first page is there, which tells loading from an empty list.
  // Snapshots without a session are dropped, as they have no conversation to open.
  const checkpoints = data?.pages.flatMap((page) => page.data).filter(isNavigableCheckpoint);
  // Says which entry shows its button as loading; the ref below is what keeps a second opening
  // out.
  const [openingId, setOpeningId] = useState<string | null>(null);
  // A ref changes at once, whereas state is seen only after the next render, so two quick clicks
  // would both pass a check on state.
  const isOpening = useRef(false);
  // Without a folder here, entries offer no restoring and the dialog can't appear.
  const folder = resolveSpaceWorkingDir(space.id);
  // The snapshot whose restore dialog is open; null means no dialog.
  const [restored, setRestored] = useState<SpaceCheckpoint | null>(null);

  // Opens one conversation at a time: clicks on other entries are ignored as well while one is
  // under way.
  const open = async (checkpoint: SpaceCheckpoint) => {
    if (isOpening.current) return;
    isOpening.current = true;
    setOpeningId(checkpoint.id);
    try {
      let target = resolveCheckpointNavigationTarget(checkpoint);
      // The detail is fetched only when the row names no message. If the detail yields no target
      // either, the earlier one remains, and the conversation opens without a certain message.
      if (!target?.messageId) {
        const detail = await apiService.call(SPACE_CHECKPOINT.DETAIL(checkpoint.id));
        target = resolveCheckpointNavigationTarget(checkpoint, detail) ?? target;
      }
      // it says itself what went wrong
      if (target && (await enterChatSession(space.id, target.sessionId, { messageId: target.messageId })))
        onClose();
    } catch (error) {
      toast.error(failureText(error, t("checkpoint.openFailed", "打不开这个快照的对话")));
    } finally {
      // Runs after success, failure and a refused entry alike; otherwise one failed attempt would
      // block every later click.
      isOpening.current = false;
      setOpeningId(null);
    }
  };

  // The error takes the place of the list only while nothing has loaded. If a later page fails,
  // the entries already there stay visible.
  return (
    <Sheet open onOpenChange={onClose}>
      <SheetContent>
        <DialogHeader>
          <DialogTitle>{t("checkpoint.browseEntry", "工作空间快照")}</DialogTitle>
          <DialogDescription>{space.name}</DialogDescription>
        </DialogHeader>
        <DialogScrollBody>
          {isError && !checkpoints ? (
            <EmptyState
              title={t("rewindHistory.historyLoadFailed", "加载失败")}
              action={<Button onClick={() => void refetch()}>{t("messageList.retryLoad", "重试")}</Button>}
            />
          ) : !checkpoints ? (
            <ListRowsSkeleton count={6} />
          ) : checkpoints.length === 0 ? (
            <EmptyState
              title={t("checkpoint.noneYet", "还没有快照")}
              description={t("checkpoint.noneYetHint", "Agent 每完成一轮改动，都会在这里留下一个快照。")}
            />
          ) : (
            <ol>
              {checkpoints.map((checkpoint) => (
                <Entry
                  key={checkpoint.id}
                  checkpoint={checkpoint}
                  isOpening={openingId === checkpoint.id}
                  onOpen={() => void open(checkpoint)}
                  onRestore={
                    folder && checkpoint.file_checkpoint_hash ? () => setRestored(checkpoint) : undefined
                  }
                />
              ))}
            </ol>
          )}
          {hasNextPage && (
            <Button
              variant="quiet"
              size="small"
              loading={isFetchingNextPage}
              onClick={() => void fetchNextPage()}
              className="ml-4"
            >
              {t("checkpoint.loadMore", "更早的快照")}
            </Button>
          )}
        </DialogScrollBody>
        {folder && restored && (
          <RestoreFilesDialog
            folder={restored.file_checkpoint_folder ?? folder}
            checkpoint={restored}
            onClose={() => setRestored(null)}
          />
        )}
      </SheetContent>
    </Sheet>
  );
}

interface EntryProps {
  checkpoint: SpaceCheckpoint;
  isOpening: boolean;
  onOpen: () => void;
  /** Restores the files; not those of another device. */
  onRestore: (() => void) | undefined;
}

/**
 * Draws one snapshot. The prompt, the file count and the restore button each appear only if there
 * is something to show, so a snapshot without changed files has no count.
 */
function Entry({ checkpoint, isOpening, onOpen, onRestore }: EntryProps) {
  const { t } = useTranslation("chat");
  const { trigger, created_at: at, user_prompt: prompt, diff_summary: files } = checkpoint;
  // Trimmed before the lookup: " manual " finds its translation, a name missing from `TRIGGERS` is
  // shown as it is, and a blank one becomes the text for unknown.
  const label = trigger.trim();
  return (
    <TimelineEntry
      title={
        label in TRIGGERS ? t(TRIGGERS[label as Trigger]) : label || t("checkpoint.trigger.unknown", "未知")
      }
      time={at}
    >
      {prompt?.trim() && <p className="line-clamp-2">{prompt}</p>}
      {files && files.changed > 0 && (
        <p className="text-sm tabular-nums">
          {t("turnFooter.files", { count: files.changed, defaultValue: "{{count}} 个文件" })}
          <ChangedLines {...files} />
        </p>
      )}
      <Button size="small" variant="quiet" loading={isOpening} onClick={onOpen} className="-ml-2">
        {t("checkpoint.viewConversation", "查看对话")}
      </Button>
      {onRestore && (
        <Button size="small" variant="quiet" onClick={onRestore}>
          {t("checkpoint.restoreFiles", "恢复文件")}
        </Button>
      )}
    </TimelineEntry>
  );
}

/**
 * The keys name their namespace, and `as const` keeps them literal, from which `Trigger` is
 * derived. A new trigger needs a row here to get translated words.
 */
const TRIGGERS = {
  manual: "chat:checkpoint.trigger.manual",
  agent_turn_done: "chat:checkpoint.trigger.agent_turn_done",
  error_compensation: "chat:checkpoint.trigger.error_compensation",
  agent_start: "chat:checkpoint.trigger.agent_start",
  agent_end: "chat:checkpoint.trigger.agent_end",
  auto: "chat:checkpoint.trigger.auto",
  rewind: "chat:checkpoint.trigger.rewind",
} as const;
type Trigger = keyof typeof TRIGGERS;
