/*
 * Lists when a conversation went back and when that was undone, the latest first, with the actions
 * that still apply. The rewinds come from the same query as the banner's and are spread into
 * events, up to two for one rewind, and an entry is drawn for each event. An entry's button calls
 * one of the timeline functions, waits for it, and then has the sheet read the list again. That is
 * how an action's outcome gets into the entries even if the session's state keeps its time.
 */
import { useQuery } from "@tanstack/react-query";
import { History } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { Rewind } from "#protocol/agent/timeline.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import {
  retryFailedResourceRestore,
  rollbackAgentRun,
  textOfStayed,
  undoResourceRollback,
} from "#src/chat/sessions/timeline.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { TimelineEntry } from "#src/ui/timeline.tsx";
import { readRewinds } from "./readRewinds.ts";

export interface RevertHistorySheetProps {
  sessionId: string;
  /**
   * The sheet is drawn open for as long as it is mounted, so closing means that the parent stops
   * rendering it.
   */
  onClose: () => void;
}

/** All that went back in a conversation, and came again. */
export default function RevertHistorySheet({ sessionId, onClose }: RevertHistorySheetProps) {
  const { t } = useTranslation("chat");
  const state = useChatStore(({ getSessionById }) => getSessionById(sessionId)?.rollback_state);
  // With staleTime at zero, a list that the banner has already loaded shows at once and is still
  // read again on opening.
  const { data, isError, refetch } = useQuery({
    ...readRewinds(sessionId, state?.updated_at),
    staleTime: 0,
  });
  // Undefined as long as nothing has loaded, which is not the same as an empty list: the first
  // leads to the skeleton or the error, the second to the empty notice. If a later read fails, the
  // old events stay in view.
  const events = data && eventsOf(data);
  return (
    <Sheet open onOpenChange={onClose}>
      <SheetContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t("rewindHistory.historyTitle", "回退历史")}</DialogTitle>
        </DialogHeader>
        <StatusNotice
          icon={<History size={16} aria-hidden />}
          description={
            state?.revert_active
              ? t("rewindHistory.nowBack", "这个对话目前处于回退状态，仍可恢复原状。")
              : t("rewindHistory.currentStateNotReverted", "当前未回退。")
          }
        />
        <DialogScrollBody>
          {isError && !events ? (
            <EmptyState
              title={t("rewindHistory.historyLoadFailed", "加载失败")}
              action={<Button onClick={() => void refetch()}>{t("messageList.retryLoad", "重试")}</Button>}
            />
          ) : !events ? (
            <ListRowsSkeleton count={4} />
          ) : events.length === 0 ? (
            <EmptyState title={t("rewindHistory.historyEmpty", "还没有回退记录")} />
          ) : (
            <ol>
              {events.map(({ rewind, isUndo }) => (
                <Entry
                  key={`${rewind.id}-${isUndo}`}
                  sessionId={sessionId}
                  rewind={rewind}
                  isUndo={isUndo}
                  onChanged={() => void refetch()}
                />
              ))}
            </ol>
          )}
        </DialogScrollBody>
      </SheetContent>
    </Sheet>
  );
}

/**
 * Two events can share a rewind and so its id, which is why the list's keys take in isUndo as
 * well.
 */
interface RewindEvent {
  rewind: Rewind;
  isUndo: boolean;
}

/**
 * The assertion holds because eventsOf makes an undo event only for a rewind that has undone_at.
 */
const timeOf = ({ rewind, isUndo }: RewindEvent) => (isUndo ? rewind.undone_at! : rewind.at);

/**
 * A rewind at 10:00 that was undone at 12:00, with another at 11:00 in between, gives the undo,
 * then the other, then the first. Times are compared as text, which needs them written in one
 * format. At equal times the undo stays ahead, since it is put in first and the sort is stable.
 */
const eventsOf = (rewinds: readonly Rewind[]): RewindEvent[] =>
  rewinds
    .flatMap((rewind) => [...(rewind.undone_at ? [{ rewind, isUndo: true }] : []), { rewind, isUndo: false }])
    .toSorted((one, other) => timeOf(other).localeCompare(timeOf(one)));

interface EntryProps extends RewindEvent {
  sessionId: string;
  onChanged: () => void;
}

function Entry({ sessionId, rewind, isUndo, onChanged }: EntryProps) {
  const { t } = useTranslation("chat");
  const { id, messages_removed: count, restored, left, records, records_left, failed, reason } = rewind;
  const isOfRecords = rewind.is_of_records ?? false;
  // what is said of records is how they stand now: after an undo that tells of the undo
  const isLatest = isUndo || !rewind.undone_at;
  // A failure is told once, by the latest event of the rewind. If it was undone and one record
  // failed, the undo's entry shows that and offers the retry, while the entry for going back
  // doesn't.
  const hasFailed = failed.length > 0 && isLatest;
  // Files left behind belong to going back, so an undo passes none. Records left behind go with
  // the latest event, like the failures.
  const stayed = textOfStayed(isUndo ? [] : left, isLatest ? records_left : []);
  // One flag is enough for the three buttons, since their conditions exclude one another: one
  // needs a failure, the other two need none and differ in isUndo.
  const [isTrying, setTrying] = useState(false);
  // Takes the work and gives back the click handler, so nothing starts while the entry is drawn.
  const press = (work: () => Promise<void>) => async () => {
    setTrying(true);
    await work();
    setTrying(false);
    // Comes after the awaited work, so that the list read again can already hold its outcome.
    onChanged();
  };
  const title = isOfRecords
    ? t("rewindHistory.typeResourceRollback", "资源回退")
    : t("rewindHistory.typeRollback", "回退");
  // Something failed or left behind makes the badge say partial, but only a failure gives it the
  // warning tone. An undone rewind with records can be applied again by its id, and one of records
  // that still stands can be undone. A rewind of the conversation gets no undo button here.
  return (
    <TimelineEntry
      title={isUndo ? t("rewindHistory.typeUnrevert", "撤销回退") : title}
      badge={
        hasFailed || stayed ? (
          <Badge tone={hasFailed ? "warning" : "muted"}>{t("rewindHistory.statusPartial", "部分成功")}</Badge>
        ) : (
          <Badge tone="success">{t("rewindHistory.statusSuccess", "成功")}</Badge>
        )
      }
      time={timeOf({ rewind, isUndo })}
    >
      {isUndo ? (
        <p>
          {isOfRecords
            ? t("checkpoint.agentRunBack", "AI 的改动已恢复")
            : t("rewindHistory.historyUnreverted", "已撤销回退，对话已恢复")}
        </p>
      ) : (
        <>
          {count > 0 && <p>{t("rewindHistory.historyMsgsRemoved", "已移除 {{count}} 条消息", { count })}</p>}
          {restored > 0 && (
            <p>{t("rewindHistory.filesBack", "恢复原样的文件：{{count}}", { count: restored })}</p>
          )}
          {records > 0 && !hasFailed && (
            <p>
              {t("rewindHistory.historyResourcesLayerSuccess", "资源：已恢复 {{count}} 个", {
                count: records,
              })}
            </p>
          )}
          {reason && <p>{reason}</p>}
        </>
      )}
      {stayed && <p title={left.map(({ path }) => path).join("\n")}>{stayed}</p>}
      {isUndo && records > 0 && !hasFailed && (
        <Button
          size="small"
          loading={isTrying}
          className="mt-1"
          onClick={press(() => rollbackAgentRun(sessionId, { rewind_id: id }))}
        >
          {t("rewindHistory.reapplyRollback", "再次执行这次资源回退")}
        </Button>
      )}
      {isOfRecords && isLatest && !isUndo && !hasFailed && (
        <Button
          size="small"
          loading={isTrying}
          className="mt-1"
          onClick={press(() => undoResourceRollback(sessionId, id))}
        >
          {t("common:undo", "撤销")}
        </Button>
      )}
      {hasFailed && (
        <Button
          size="small"
          loading={isTrying}
          className="mt-1"
          onClick={press(() => retryFailedResourceRestore(sessionId, id))}
        >
          {t("checkpoint.retryRestoreBtn", "重试恢复")}
        </Button>
      )}
    </TimelineEntry>
  );
}
