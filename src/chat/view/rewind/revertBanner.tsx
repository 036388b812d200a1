/*
 * Tells that a conversation stands at an earlier point, and offers the ways on from there. The
 * outer component decides from the session's rollback state and from running work whether there is
 * anything to say; the inner one then reads the rewinds and draws the banner, whole or as a single
 * line. Whether it is a single line is kept in the timeline store by session, so the choice
 * outlives the component. Undoing and retrying are left to the timeline functions, and the banner
 * follows the state they change.
 */
import { useQuery } from "@tanstack/react-query";
import { CircleAlert, CircleCheck, History, Undo2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { RollbackState } from "#protocol/agent/timeline.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import {
  retryFailedResourceRestore,
  textOfStayed,
  unrevertSession,
  useTimelineStore,
} from "#src/chat/sessions/timeline.ts";
import { without } from "#src/services/byId.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { formatSmartTime } from "#src/ui/times.ts";
import { sentenceGap } from "./sentenceGap.ts";
import { readRewinds } from "./readRewinds.ts";

export interface RevertBannerProps {
  sessionId: string;
  onShowHistory: () => void;
}

/** The conversation has gone back, and nothing was written since: says what went and what stayed, and leads forward. */
export function RevertBanner({ sessionId, onShowHistory }: RevertBannerProps) {
  // Undefined for a session that the store doesn't know, and then no banner shows.
  const state = useChatStore(({ getSessionById }) => getSessionById(sessionId)?.rollback_state);
  const isRestoring = useTimelineStore(({ restoringSessionId }) => restoringSessionId === sessionId);
  const isBusy = useSessionBusy(sessionId);
  const isSending = useChatStore(({ sendInFlightBySessionId }) =>
    Boolean(sendInFlightBySessionId[sessionId]),
  );
  // While the conversation is being restored, an agent runs or a message is on its way, the state
  // is about to change, so its buttons stay out of reach.
  if (!state?.revert_active || isRestoring || isBusy || isSending) return null;
  return <Banner sessionId={sessionId} state={state} onShowHistory={onShowHistory} />;
}

/**
 * A component of its own, so that its hooks, the query for the rewinds among them, run only while
 * there is a state to show.
 */
function Banner({ sessionId, state, onShowHistory }: RevertBannerProps & { state: RollbackState }) {
  const { t, i18n } = useTranslation("chat");
  const { rewind_id: id, left, records_left, failed, can_unrevert, last_rollback_reason: reason } = state;
  // Compares with the id of the rewind instead of keeping a plain yes or no: a banner collapsed
  // for one rewind opens again when the next one brings another id.
  const isCollapsed = useTimelineStore(
    ({ revertBannerCollapsedBySessionId }) => revertBannerCollapsedBySessionId[sessionId] === id,
  );
  // The last message still there is the point to which the conversation went back, and its time
  // makes the title. With none left, the title speaks of the start.
  const lastMessage = useChatStore(({ messagesBySessionId }) => messagesBySessionId[sessionId]?.at(-1));
  // The time of the last change is part of the query's key, so a changed state asks anew. The
  // history sheet uses the same key and shares the answer.
  const { data: rewinds } = useQuery(readRewinds(sessionId, state.updated_at));
  // Stays undefined until the list has come, or if the id isn't in it. Only the list of layers
  // waits for it; the title and the buttons don't.
  const rewind = rewinds?.find((one) => one.id === id);
  // True notes the current rewind's id for this session, false takes the session's entry out. Both
  // put a new map in place of the old one and keep the entries of other sessions.
  const collapse = (isDone: boolean) =>
    useTimelineStore.setState(({ revertBannerCollapsedBySessionId: all }) => ({
      revertBannerCollapsedBySessionId: isDone ? { ...all, [sessionId]: id } : without(all, sessionId),
    }));
  const title = lastMessage
    ? t("checkpoint.backAt", "已回到 {{time}}", {
        time: formatSmartTime(lastMessage.created_at, i18n.language),
      })
    : t("checkpoint.backAtStart", "已回到对话开始");
  // Shared by the collapsed and the open form, so the way forward stays at hand in both. It is
  // false when there is no way forward, and React draws nothing for that.
  const undo = can_unrevert && (
    <Button size="small" icon={<Undo2 size={14} />} onClick={() => void unrevertSession(sessionId)}>
      {t("checkpoint.unrevertBtn", "恢复原状")}
    </Button>
  );
  if (isCollapsed)
    return (
      <section aria-label={title} className="flex h-8 items-center gap-2 pl-3 text-muted">
        <History size={14} aria-hidden />
        <span className="min-w-0 flex-1 truncate">{title}</span>
        <Button size="small" variant="quiet" onClick={() => collapse(false)}>
          {t("checkpoint.revertedExpandBtn", "展开")}
        </Button>
        {undo}
      </section>
    );
  const stayed = textOfStayed(left, records_left);
  // While something has failed, the button to retry takes the place of the one that collapses the
  // banner. In the list below, 3 files restored with no records and no failures give two layers,
  // conversation and files. The check for records ends in a comparison, so zero records come out
  // as false; a bare 0 would be drawn as text.
  return (
    <section aria-label={title} className="flex flex-col gap-2 rounded-card border border-line p-3">
      <div className="flex flex-wrap items-center gap-2">
        <History size={14} aria-hidden className="text-muted" />
        {/* the dialog that asked for it says nothing more */}
        <div role="status" className="min-w-0 flex-1">
          <h2 className="font-semibold">{title}</h2>
        </div>
        <IconButton size="small" label={t("checkpoint.history", "查看历史")} onClick={onShowHistory}>
          <History size={14} />
        </IconButton>
        {failed.length > 0 ? (
          <Button size="small" onClick={() => void retryFailedResourceRestore(sessionId)}>
            {t("checkpoint.retryRestoreBtn", "重试恢复")}
          </Button>
        ) : (
          <Button size="small" onClick={() => collapse(true)}>
            {t("checkpoint.revertedAckBtn", "知道了")}
          </Button>
        )}
        {undo}
      </div>
      <p className="text-muted">
        {stayed && stayed + sentenceGap(i18n.language)}
        {t("rewind.undoUntilNext", "发送下一条消息之前，你随时可以撤销。")}
      </p>
      {reason && (
        <p className="text-muted">{labelled(t("checkpoint.rollbackReasonLabel", "回退原因"), reason)}</p>
      )}
      {rewind && (
        <ul className="flex flex-wrap gap-x-4 gap-y-1 text-sm">
          <Layer
            name={t("checkpoint.layerConversation", "对话")}
            detail={t("checkpoint.layerConversationRolledBack", "已回退")}
          />
          {rewind.restored > 0 && (
            <Layer
              name={t("checkpoint.layerFiles", "文件")}
              detail={t("checkpoint.layerResourcesRestored", "已恢复 {{count}} 个", {
                count: rewind.restored,
              })}
            />
          )}
          {(rewind.records || failed.length > 0) && (
            <Layer
              isFailed={failed.length > 0}
              name={t("checkpoint.layerResources", "资源")}
              detail={
                failed.length > 0
                  ? t("checkpoint.layerFilesFailed", "恢复失败")
                  : t("checkpoint.layerResourcesRestored", "已恢复 {{count}} 个", { count: rewind.records })
              }
            />
          )}
        </ul>
      )}
    </section>
  );
}

function Layer({ name, detail, isFailed = false }: { name: string; detail: string; isFailed?: boolean }) {
  // Starts with a capital because JSX takes a lowercase name for an HTML tag. The sign is hidden
  // from screen readers, so the detail has to tell of a failure in words.
  const Sign = isFailed ? CircleAlert : CircleCheck;
  return (
    <li className="flex items-center gap-1.5">
      <Sign size={14} aria-hidden className={isFailed ? "text-danger" : "text-success"} />
      {name} <span className="text-muted">{detail}</span>
    </li>
  );
}
