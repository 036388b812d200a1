import { CircleAlert, WifiOff } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { AgentReplyFailure, AgentStep } from "#protocol/api/im.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { SLOW_REPLY_MS } from "../model/constants.ts";
import type { IMMessage } from "../model/messages.ts";
import { getAgentReplyStage } from "./agentReplyStage.ts";
import { useAgentMember } from "./useAgentMember.ts";

const WORDS = {
  queued: "kivchat:agentReplyQueued",
  working: "kivchat:agentReplyWorking",
  tool: "kivchat:agentReplyTool",
  responding: "kivchat:agentReplyResponding",
  failed: "kivchat:agentReplyFailed",
} as const;

const STEPS: Partial<Record<string, TextKey>> = {
  reading: "kivchat:agentStep.reading",
  writing: "kivchat:agentStep.writing",
  command: "kivchat:agentStep.command",
  web: "kivchat:agentStep.web",
  waits_for_owner: "kivchat:agentStep.waitsForOwner",
} satisfies Partial<Record<AgentStep, TextKey>>;

const FAILURES: Record<AgentReplyFailure, TextKey> = {
  device_offline: "kivchat:agentFailure.deviceOffline",
  busy: "kivchat:agentFailure.busy",
  too_often: "kivchat:agentFailure.tooOften",
  not_allowed: "kivchat:agentFailure.notAllowed",
  model: "kivchat:agentFailure.model",
  stopped: "kivchat:agentFailure.stopped",
  unavailable: "kivchat:agentFailure.unavailable",
  failed: "kivchat:agentReplyFailed",
};

interface IMAgentReplyStatusProps {
  message: IMMessage;
  onRetry?: ((message: IMMessage) => Promise<void>) | undefined;
}

/** Says below an agent's answer how far it is, until that is whole. */
export function IMAgentReplyStatus(props: IMAgentReplyStatusProps) {
  const { conversation_id, metadata } = props.message;
  if (!getAgentReplyStage(props.message)) return null;
  // each try of the agent begins anew
  return (
    <Status key={`${conversation_id}:${metadata.message_ref}:${metadata.agent_attempt ?? 0}`} {...props} />
  );
}

function Status({ message, onRetry }: IMAgentReplyStatusProps) {
  const { t } = useTranslation(["kivchat", "chat"]);
  const isConnected = useIMStatusStore(({ status }) => status === "connected");
  const stage = getAgentReplyStage(message)!;
  const hasFailed = stage === "failed";
  const isCut = !hasFailed && !isConnected;
  const hasContent = message.content.trim() !== "";
  const isSlow = useIsSlow(message.created_at, !hasFailed && !hasContent);
  const { agent_progress: progress, agent_failure: failure, agent_session_ref: sessionId } = message.metadata;
  const ownId = useAuthStore((state) => state.user?.id);
  const isOwn = useAgentMember(message)?.owner_user_id === ownId;
  const waitsForMe = isOwn && stage === "tool" && progress?.summary === "waits_for_owner";
  const words =
    (hasFailed && failure && FAILURES[failure]) ||
    (waitsForMe && "chat:step.waiting") ||
    (stage === "tool" && STEPS[progress?.summary ?? ""]) ||
    WORDS[stage];
  return (
    <div className={cx("text-sm", hasContent && "mt-1")}>
      <p
        role="status"
        aria-live="polite"
        aria-atomic
        className={cx("flex items-center gap-2", hasFailed ? "text-danger" : "text-muted")}
      >
        {hasFailed ? (
          <CircleAlert size={14} aria-hidden />
        ) : isCut ? (
          <WifiOff size={14} aria-hidden />
        ) : (
          <Spinner size={14} />
        )}
        {isCut ? t("agentReplyDisconnected", "连接中断，恢复后将继续接收回复") : t(words)}
      </p>
      {waitsForMe && sessionId && (
        <Button
          size="small"
          className="mt-1 ml-5.5"
          onClick={() => void enterChatSession(null, sessionId, { verifySessionExists: true })}
        >
          {t("agentStep.answer", "去处理")}
        </Button>
      )}
      {isSlow && !isCut && !waitsForMe && (
        <p className="pl-5.5 text-faint">{t("agentReplySlow", "正在处理，可能需要一点时间")}</p>
      )}
      {hasFailed && onRetry && <Retry onRetry={() => onRetry(message)} />}
    </div>
  );
}

function useIsSlow(startedAt: string, isWaiting: boolean): boolean {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    if (!isWaiting) return undefined;
    const elapsed = Math.max(0, Date.now() - (Date.parse(startedAt) || Date.now()));
    const timer = setTimeout(() => setSlow(true), Math.max(0, SLOW_REPLY_MS - elapsed));
    return () => clearTimeout(timer);
  }, [startedAt, isWaiting]);
  return isSlow && isWaiting;
}

function Retry({ onRetry }: { onRetry: () => Promise<void> }) {
  const { t } = useTranslation("kivchat");
  const [state, setState] = useState<"idle" | "pending" | "sent" | "failed">("idle");
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  const retry = async () => {
    setState("pending");
    const next = await onRetry().then(
      () => "sent" as const,
      () => "failed" as const,
    );
    if (isShown.current) setState(next);
  };
  return (
    <div className="mt-0.5 flex items-center gap-2 pl-5.5">
      <Button
        variant="link"
        size="small"
        disabled={state === "sent"}
        loading={state === "pending"}
        onClick={() => void retry()}
      >
        {state === "pending"
          ? t("agentReplyRetrying", "重试中…")
          : state === "sent"
            ? t("agentReplyRetried", "已重新召唤")
            : t("agentReplyRetry", "重试")}
      </Button>
      {state === "failed" && (
        <span role="alert" className="text-danger">
          {t("agentReplyRetryFailed", "重试未成功，请稍后再试")}
        </span>
      )}
    </div>
  );
}
