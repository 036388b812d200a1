import { Forward } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { SESSION_CONTINUATION, type SessionContinuationDetail } from "#protocol/api/sessionShare.ts";
import { loadSessionContinuation } from "#src/chat/runtime/sessionShares.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { Button } from "#src/ui/button.tsx";
import { lettersWritten } from "#src/ui/lastInput.ts";
import { toast } from "#src/ui/toast.tsx";
import { enterChatSession } from "./enterSession.ts";
import {
  type ContinuationPhase,
  getContinuationCardAction,
  getContinuationCardPhase,
} from "./share/continuationState.ts";
import { TaskCard, TaskCardLine } from "./taskCard.tsx";
import { WorkspaceMenu } from "./workspaceMenu.tsx";

export interface SessionContinuationCardProps {
  continuationId: string;
  /** The title that the card's message said, until the record is there. */
  title?: string | undefined;
  version?: number | undefined;
  /** What was handed over, below all else. */
  children?: ReactNode;
}

/** A task that somebody hands on: how far it is, and for the colleague the way to go on with it. */
export function SessionContinuationCard({
  continuationId: id,
  title = "",
  version = 0,
  children,
}: SessionContinuationCardProps) {
  const { t } = useTranslation("kivchat");
  const entry = useSessionShareStore((state) => state.sessionContinuations[id]);
  const isBehind = !entry || (entry.detail?.version ?? 0) < version;
  useEffect(() => {
    if (isBehind) void loadSessionContinuation(id, version);
  }, [id, version, isBehind]);
  const detail = entry?.detail;
  const phase = getContinuationCardPhase(detail, entry?.loadState);
  return (
    <TaskCard
      icon={<Forward aria-hidden />}
      title={detail?.session_title || title || t("sessionShareTitleFallback", "未命名任务")}
      isMuted={phase === "invalid"}
      action={<Action id={id} detail={detail} phase={phase} />}
    >
      <TaskCardLine isAtWork={phase === "sending" || phase === "creating"}>
        <State detail={detail} phase={phase} />
      </TaskCardLine>
      {detail && detail.left_files.length > 0 && (
        <TaskCardLine>
          <span title={detail.left_files.map(({ filename }) => filename).join("\n")}>
            {t("sharedTaskCard.leftFiles", "未传送的文件：{{count}}", { count: detail.left_files.length })}
          </span>
        </TaskCardLine>
      )}
      {phase !== "invalid" && children}
    </TaskCard>
  );
}

interface PartProps {
  detail: SessionContinuationDetail | null | undefined;
  phase: ContinuationPhase;
}

function State({ detail, phase }: PartProps) {
  const { t } = useTranslation("kivchat");
  if (phase === "invalid") return t("handoffRefRevoked", "交接已撤销");
  if (phase === "detailError") return t("sessionShareLoadFailed", "加载共享任务失败");
  if (!detail) return t("sharedTaskCard.preparing", "正在准备材料…");
  const { role, transfer, owner_display_name: owner, recipient_display_name: recipient } = detail;
  const isOwner = role === "owner";
  switch (phase) {
    case "sending":
      return transfer.total > 0
        ? t("sharedTaskCard.preparingFiles", "正在准备材料：{{done}} / {{total}}", {
            done: transfer.done,
            total: transfer.total,
          })
        : t("sharedTaskCard.preparing", "正在准备材料…");
    case "creating":
      return t("sharedTaskCard.restoring", "正在把材料放进工作空间…");
    case "createFailed":
      if (transfer.status === "paused")
        return t("sharedTaskCard.paused", "存放材料的设备不在线，上线后会继续");
      return i18n.t(`common:apiErrors.${transfer.failure}`, {
        defaultValue: t("sharedTaskCard.transferFailed", "材料没有传送完"),
      });
    case "created":
      return isOwner
        ? t("sharedTaskCard.continuedBy", "{{name}} 已接着做这个任务", { name: recipient })
        : t("sharedTaskCard.continuedByYou", "你已接着做这个任务");
    case "empty":
      return t("sharedTaskCard.nothingToHandOver", "这个任务里还没有可以交接的内容");
    default:
      return isOwner
        ? t("sharedTaskCard.handedTo", "已交给 {{name}}，等待对方继续", { name: recipient })
        : t("sharedTaskCard.handedBy", "{{name}} 把这个任务交给你继续", { name: owner });
  }
}

function Action({ id, detail, phase }: PartProps & { id: string }) {
  const { t } = useTranslation("kivchat");
  const [isBusy, setBusy] = useState(false);
  /** How much the person had written when they went on with the task, whose materials are on their way. */
  const awaitedSince = useRef<number>(undefined);
  const command = getContinuationCardAction(phase, detail?.role);
  const created = detail?.created_session_id;
  const open = (sessionId: string) =>
    enterChatSession(null, sessionId, {
      organizationId: detail?.organization_id,
      verifySessionExists: true,
    });
  const openAwaited = useEffectEvent((sessionId: string) => {
    // whoever writes by now finds it by the card
    if (awaitedSince.current === lettersWritten()) void open(sessionId);
    awaitedSince.current = undefined;
  });
  useEffect(() => {
    if (created) openAwaited(created);
  }, [created]);
  const run = async (work: () => Promise<SessionContinuationDetail>) => {
    setBusy(true);
    try {
      const answer = await work();
      useSessionShareStore.getState().setSessionContinuation(answer);
    } catch (error) {
      toast.error(failureText(error, t("sharedTaskCard.failed", "操作没有完成，请稍后重试")));
      void loadSessionContinuation(id);
    }
    setBusy(false);
  };
  if (!command) return null;
  if (command === "reload")
    return (
      <Button size="small" onClick={() => void loadSessionContinuation(id)}>
        {t("sharedSessionsRetry", "重试")}
      </Button>
    );
  if (command === "withdraw" || command === "sendAgain") {
    const isWithdrawal = command === "withdraw";
    const { WITHDRAW, RETRY } = SESSION_CONTINUATION;
    return (
      <Button
        size="small"
        loading={isBusy}
        onClick={() =>
          void run(() =>
            isWithdrawal
              ? apiService.call(WITHDRAW(id), { method: "DELETE" })
              : apiService.call(RETRY(id), { method: "POST" }),
          )
        }
      >
        {isWithdrawal ? t("sharedTaskCard.takeBack", "收回") : t("sharedSessionsRetry", "重试")}
      </Button>
    );
  }
  if (command === "open")
    return (
      <Button
        size="small"
        disabled={!detail?.created_session_id}
        onClick={() => void open(detail!.created_session_id!)}
      >
        {t("sessionShareOpen", "打开")}
      </Button>
    );
  return (
    <WorkspaceMenu
      organizationId={detail!.organization_id}
      onChoose={(workspace_id) => {
        awaitedSince.current = lettersWritten();
        void run(() => apiService.call(SESSION_CONTINUATION.CONTINUE(id), { body: { workspace_id } }));
      }}
    >
      <Button size="small" loading={isBusy}>
        {phase === "createFailed" ? t("sharedSessionsRetry", "重试") : t("sharedTaskCard.continue", "继续")}
      </Button>
    </WorkspaceMenu>
  );
}
