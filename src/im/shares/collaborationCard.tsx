/*
 * Draws a shared task as a card in a conversation, with its state, a menu and at most one button.
 * The message supplies just an id, a version and a title; the rest comes from the share entry that
 * useShare returns. A single phase derived from that entry steers the state line, the menu and the
 * button, so they agree with each other. Joining, stopping and resuming act on the share, and the
 * card follows when its entry changes.
 */
import { CircleStop, GitFork, SquareCheckBig, Users } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { STEP_TITLE } from "#protocol/agent/sharedTask.ts";
import { SESSION_SHARE, type SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { text } from "#src/bridge/values.ts";
import { loadSessionShare, setSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { getToolDisplayName } from "#src/chat/runtime/toolCards.tsx";
import { useSharedTaskLive } from "#src/chat/runtime/useSharedTaskLive.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { describeShareTier } from "#src/chat/sessions/shareTiers.tsx";
import { TaskCard, TaskCardLine } from "#src/chat/sessions/taskCard.tsx";
import { useChangeShare } from "#src/chat/sessions/useSessionShares.ts";
import { useWorkspaceEntries } from "#src/chat/sessions/workspaceMenu.tsx";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { CardViewProps } from "../list/cards/cardViews.ts";
import {
  type CollaborationPhase,
  getCollaborationCardAction,
  getCollaborationCardPhase,
} from "./collaborationState.ts";
import { forkSharedTask } from "./forkSharedTask.ts";
import { openSharedTaskInIMWorkbench } from "./openSharedTask.ts";
import { useShare } from "./useShare.ts";

/** The card of a shared task among the messages. */
export const CollaborationCardView = ({ card }: CardViewProps) => (
  <ShareCard
    // cards of earlier versions name the same share otherwise
    shareId={text(card["object_id"]) ?? text(card["share_id"]) ?? ""}
    version={Number(card["version"]) || 0}
    title={text(card["title"]) ?? ""}
  />
);

/**
 * Title and version come from the message and may be older than the share itself; a card without a
 * usable version counts as version 0.
 */
interface ShareCardProps {
  shareId: string;
  version: number;
  /** The task's title, until the share has been read. */
  title: string;
}

/** A task that one of the two shares with the other: how its agent is getting on, and the way to it. */
export function ShareCard({ shareId, version, title }: ShareCardProps) {
  const { t } = useTranslation("kivchat");
  const entry = useShare(shareId, version);
  // Worked out once and handed to both parts below, so that line and button cannot disagree.
  const phase = getCollaborationCardPhase(entry);
  const detail = entry?.detail;
  const { busyId, revoke } = useChangeShare();
  const [isAsking, setAsking] = useState(false);
  // Hooks must run at each render, so the entries are prepared even before the share is read, with
  // an empty organization id. The check inside covers that time.
  const copies = useWorkspaceEntries(detail?.organization_id ?? "", (workspaceId) => {
    if (detail) void forkSharedTask(detail, workspaceId);
  });
  const isActive = phase === "activeView" || phase === "activeCollaborate";
  // Entries that don't apply stay in the list as falsy values. In an active share, an owner who
  // can fork gets both, while a colleague who cannot gets none.
  const menu: MenuEntry[] = [
    isActive &&
      detail?.actions.can_fork && {
        label: t("chat:sharedPane.forkWizardTitle", "复制到我的任务"),
        icon: <GitFork />,
        entries: copies,
      },
    isActive &&
      detail?.role === "owner" && {
        label: t("sessionShareRevokeAction", "停止共享"),
        icon: <CircleStop />,
        danger: true,
        // Only opens the question; the share is stopped when the dialog below is confirmed.
        // Withdrawing an invitation that nobody has joined yet goes through the card's button
        // without this question.
        onSelect: () => setAsking(true),
      },
  ];
  return (
    <>
      <TaskCard
        icon={detail?.can_chat ? <Users aria-hidden /> : <SquareCheckBig aria-hidden />}
        title={detail?.session_title || title || t("sessionShareTitleFallback", "未命名任务")}
        isMuted={phase === "stopped" || phase === "ineligible"}
        menu={menu}
        action={<Action shareId={shareId} detail={detail} phase={phase} />}
      >
        <State detail={detail} phase={phase} />
      </TaskCard>
      {detail && (
        <ConfirmDialog
          open={isAsking}
          onOpenChange={setAsking}
          variant="destructive"
          title={t("sessionShareRevokeConfirmTitle", "停止共享？")}
          description={t("sessionShareRevokeConfirmDesc", "对方将无法再打开此任务。")}
          confirmText={t("sessionShareRevokeAction", "停止共享")}
          isLoading={busyId !== null}
          onConfirm={() => revoke(detail)}
        />
      )}
    </>
  );
}

interface PartProps {
  detail: SessionShareDetail | null | undefined;
  phase: CollaborationPhase;
}

/**
 * The order of the checks matters. Failure and denial come before the test for a missing detail,
 * because they can occur without one and would otherwise look like endless loading.
 */
function State({ detail, phase }: PartProps) {
  const { t } = useTranslation(["kivchat", "chat"]);
  // Stands above all the early returns, since a hook may not be skipped. The callback reads the
  // share again, and does nothing while there is no detail.
  const live = useSharedTaskLive(detail, () => {
    if (detail) void loadSessionShare(detail.id);
  });
  if (phase === "detailError")
    return <TaskCardLine>{t("sessionShareLoadFailed", "加载共享任务失败")}</TaskCardLine>;
  if (phase === "ineligible")
    return <TaskCardLine>{t("chat:sharedPane.deniedEmpty", "共享已停止或无权查看")}</TaskCardLine>;
  if (!detail) return <TaskCardLine isAtWork>{t("chat:shareSession.loading", "加载中…")}</TaskCardLine>;
  const isOwner = detail.role === "owner";
  if (phase === "stopped")
    return (
      <TaskCardLine>
        {isOwner
          ? t("sessionShareStatusRevoked", "已停止共享")
          : t("sessionShareRevokedNote", "所有者已停止共享此任务")}
      </TaskCardLine>
    );
  // Only the owner waits for somebody. The invited person falls through to the last line, which
  // names the owner and the tier, and so learns what there is to join.
  if (phase === "awaitingJoin" && isOwner)
    return (
      <TaskCardLine>
        {t("sharedTaskCard.waitsFor", "等待 {{name}} 加入", { name: detail.grantee_display_name })}
      </TaskCardLine>
    );
  // Before joining, the run state is ignored, so an invited person gets the sharing line even if
  // the agent is at work.
  const status = phase === "awaitingJoin" ? undefined : live?.run_state?.status;
  // Queued counts as working too. The current step names its tool, unless there is no step or its
  // title is STEP_TITLE; then the general wording is used.
  if (status === "running" || status === "queued")
    return (
      <TaskCardLine isAtWork>
        {live?.current_step && live.current_step.title !== STEP_TITLE
          ? getToolDisplayName(live.current_step.title)
          : t("chat:sessionList.working", "Agent 正在工作")}
      </TaskCardLine>
    );
  const { title: tier } = describeShareTier(detail.can_fork, detail.can_chat);
  // The owner reads with whom the task is shared, the other side reads by whom, each followed by
  // the tier.
  const who = isOwner
    ? t("sessionSharePickerRowSharedWith", "已共享给 {{names}}", { names: detail.grantee_display_name })
    : t("sessionShareOwner", "由 {{name}} 共享", { name: detail.owner_display_name });
  return (
    <TaskCardLine>
      {who} · {tier}
    </TaskCardLine>
  );
}

/**
 * Turns the phase and role into one command and draws its button, or nothing when there is no
 * command.
 */
function Action({ shareId, detail, phase }: PartProps & { shareId: string }) {
  const { t } = useTranslation("kivchat");
  // Covers joining alone. Stopping and resuming report through busyId, which is compared with this
  // share's id, so the button spins for either.
  const [isBusy, setBusy] = useState(false);
  const { busyId, revoke, resume } = useChangeShare();
  // An owner enters the original session, a colleague goes through the IM workbench. The message
  // about a failed opening is given here for the colleague only.
  const open = async (share: SessionShareDetail) => {
    const isOpen =
      share.role === "owner"
        ? await enterChatSession(null, share.session_id, { organizationId: share.organization_id })
        : await openSharedTaskInIMWorkbench(share);
    if (!isOpen && share.role !== "owner") toast.error(t("sessionShareOpenFailed", "打开共享任务失败"));
  };
  const join = async () => {
    setBusy(true);
    try {
      const joined = await apiService.call(SESSION_SHARE.JOIN(shareId), { method: "POST" });
      // The server's answer is taken over as the share's new state, which spares a second read
      // after joining.
      setSessionShare(joined);
    } catch (error) {
      toast.error(failureText(error, t("sessionShareOpenFailed", "打开共享任务失败")));
      // The share may have changed since the card was drawn, for instance been stopped, so it is
      // read again to bring the button in line.
      void loadSessionShare(shareId);
    }
    setBusy(false);
  };
  const command = getCollaborationCardAction(phase, detail?.role);
  if (!command) return null;
  // Comes before the test for a detail: this command belongs to a failed read, where there is
  // none, and the id is enough to try again.
  if (command === "reload")
    return (
      <Button size="small" onClick={() => void loadSessionShare(shareId)}>
        {t("sharedSessionsRetry", "重试")}
      </Button>
    );
  if (!detail) return null;
  // Keyed by command. Reload has already returned above, so the remaining commands each have a
  // label and an act here, and a new command without an entry fails the type check.
  const buttons = {
    join: [t("sharedTaskCard.join", "加入"), join],
    open: [t("sessionShareOpen", "打开"), () => open(detail)],
    withdraw: [t("sessionCollab.cancelPending", "取消"), () => revoke(detail)],
    shareAgain: [t("sessionShareResumeAction", "重新共享"), () => resume(detail)],
  } as const;
  const [label, act] = buttons[command];
  return (
    <Button size="small" loading={isBusy || busyId === shareId} onClick={() => void act()}>
      {label}
    </Button>
  );
}
