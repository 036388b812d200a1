/*
 * Works out one status for a session and draws it as a small sign. Signals from three stores are
 * joined with the session's own fields in `statusWith`. Both the icon of a single session and the
 * one for a folded workspace go through it, so they follow the same rules. The result then passes
 * to `RunStatusGlyph`, which draws nothing, a pencil, or a labelled sign.
 */
import { CircleAlert, PencilLine } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { isCutOffUnseen } from "#src/chat/runtime/sessionRecord.ts";
import type { RunProjection } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import {
  type SessionSignals,
  runStatusOf,
  type SessionIconStatus,
  deriveSessionListStatus,
  strongestOf,
} from "./status/deriveSessionListStatus.ts";

/** What the session's agent is doing, in one sign of 16 px; nothing while there is nothing to say. */
export function SessionStatusIcon({ session }: { session: ChatSession }) {
  return <RunStatusGlyph status={useSessionStatus(session)} />;
}

/**
 * Selects booleans and the one run under this id instead of whole maps, so a change to another
 * session leaves the selected values as they were.
 */
export function useSessionStatus(session: ChatSession): SessionIconStatus {
  const { id } = session;
  const run = useChatRuntimeStore((state) => state.runProjectionBySessionId[id]);
  const isWaiting = useChatStore(
    (state) => Boolean(state.pendingApprovalBySessionId[id]) || Boolean(state.pendingAskUserBySessionId[id]),
  );
  const hasMessages = useChatStore((state) => Boolean(state.messagesBySessionId[id]?.length));
  const isSuspended = useConnectionStateStore((state) => state.suspendedSessionIds.includes(id));
  return statusWith(session, { run, isWaiting, hasMessages, isSuspended });
}

/** The strongest sign among a workspace's sessions, while their rows are folded away. */
export function FoldedStatusIcon({ spaceId }: { spaceId: string }) {
  // Whole maps are selected here, because hooks can't be called once for each session in a list
  // whose length changes. Changes to sessions of other workspaces therefore reach this component
  // too.
  const sessions = useChatStore((state) => state.sessionsBySpaceId[spaceId]);
  const approvals = useChatStore((state) => state.pendingApprovalBySessionId);
  const questions = useChatStore((state) => state.pendingAskUserBySessionId);
  const runs = useChatRuntimeStore((state) => state.runProjectionBySessionId);
  const suspendedIds = useConnectionStateStore((state) => state.suspendedSessionIds);
  // Sessions that aren't in the store yet count as an empty list, and `strongestOf` then gets an
  // empty array.
  const statuses = (sessions ?? []).map((session) =>
    statusWith(session, {
      run: runs[session.id],
      isWaiting: Boolean(approvals[session.id] ?? questions[session.id]),
      // a draft has nothing to say here
      hasMessages: true,
      isSuspended: suspendedIds.includes(session.id),
    }),
  );
  return <RunStatusGlyph status={strongestOf(statuses)} />;
}

/**
 * What the stores know of a session beyond its record. `run` is undefined while the runtime store
 * holds no projection for it.
 */
interface Known extends Pick<SessionSignals, "isWaiting" | "hasMessages" | "isSuspended"> {
  run: RunProjection | undefined;
}

/**
 * Joins the stores' signals with the record. Messages count when some are loaded or the record's
 * count is above zero: with none loaded and a `message_count` of 3, `hasMessages` is still true.
 */
function statusWith(session: ChatSession, { run, hasMessages, ...known }: Known): SessionIconStatus {
  const runStatus = runStatusOf(run, session.run_state);
  // A failed run whose rollback is active is passed on as "cancelled", so it isn't reported as a
  // failure any more. With `revert_active` missing or false, "failed" stays.
  const isTakenBack = runStatus === "failed" && session.rollback_state?.revert_active === true;
  return deriveSessionListStatus({
    ...known,
    runStatus: isTakenBack ? "cancelled" : runStatus,
    isBusy: run?.busy === true,
    isUnread: session.has_unread_reply === true,
    isCutOff: isCutOffUnseen(session),
    hasMessages: hasMessages || Boolean(session.message_count),
  });
}

/**
 * Settles the statuses without words before `StatusSign` mounts. The split into two components is
 * needed for that, as the translation hook may not stand behind an early return.
 */
export function RunStatusGlyph({ status }: { status: SessionIconStatus }) {
  if (status === "none") return null;
  if (status === "draft") return <PencilLine size={16} aria-hidden className="text-faint" />;
  // of thousands of rows that pass by while somebody scrolls, few have a sign with words to look up
  return <StatusSign status={status} />;
}

function StatusSign({ status }: { status: Exclude<SessionIconStatus, "none" | "draft"> }) {
  const { t } = useTranslation("chat");
  // There is no default branch, so a status added to the type needs a case of its own here to get
  // a sign.
  switch (status) {
    case "working":
      return <WorkSign label={t("sessionList.working", "Agent 正在工作")} />;
    // The same spinner as for "working", told apart by its colour and, for screen readers, by its
    // label.
    case "suspended":
      return (
        <WorkSign
          label={t("sessionList.suspended", "连接中断，正在等待消息")}
          className="text-warning-mark"
        />
      );
    case "waiting":
      return <PauseSign label={t("sessionList.waiting", "Agent 在等你")} />;
    // Shares its shape with "waiting" but is dimmed, so that a run which merely rests draws less
    // attention than one that needs an answer.
    case "paused":
      return <PauseSign label={t("sessionList.lastRunPaused", "运行已暂停")} className="opacity-60" />;
    case "failed":
      return (
        <CircleAlert
          size={16}
          role="img"
          aria-label={t("sessionList.lastRunFailed", "上次运行失败")}
          className="text-danger"
        />
      );
    case "unread":
      return (
        <span
          role="img"
          aria-label={t("sessionList.completedUnread", "运行已完成，未读")}
          className="size-[7px] rounded-full bg-mark"
        />
      );
  }
}

/**
 * The disc takes its colour from the text colour and the bars take that of the surface, so they
 * look cut out. A class from the caller is added to the svg and thus affects both.
 */
function PauseSign({ label, className }: { label: string; className?: string }) {
  return (
    <svg
      viewBox="0 0 24 24"
      role="img"
      aria-label={label}
      className={cx("size-4 text-warning-mark", className)}
    >
      <circle cx="12" cy="12" r="11" fill="currentColor" />
      <path d="M9.5 8v8M14.5 8v8" className="stroke-surface" strokeWidth="2.5" strokeLinecap="round" />
    </svg>
  );
}

/** Part of the row's name: as a status it would be read out whenever the agent goes on. */
function WorkSign({ label, className }: { label: string; className?: string }) {
  return (
    <span role="img" aria-label={label} className="inline-flex shrink-0">
      <Spinner {...(className && { className })} />
    </span>
  );
}
