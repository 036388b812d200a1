/*
 * Offers the ways on from a message: an answer can be written again, gone back to, forked or have
 * its record changes undone, and a question can be edited or gone back to. Both sets of buttons
 * draw nothing unless the session is the person's own. Each press hands over to the session or
 * composer functions and keeps no state here. Going back only requests a preview, so the press
 * itself decides nothing yet.
 */
import { GitFork, History, Pencil, RotateCw, Table2 } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { rewriteInComposer } from "#src/chat/runtime/composerState.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { forkSession } from "#src/chat/sessions/forkSession.ts";
import {
  findQuestion,
  resendMessage,
  requestRewindPreview,
  rollbackAgentRun,
} from "#src/chat/sessions/timeline.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { hasChangedRecords } from "../results/turnArtifacts.ts";
import { useIsOwnSession } from "../useIsOwnSession.ts";

export interface AnswerActionsProps {
  sessionId: string;
  /** The last message of its turn. */
  message: ChatMessage;
  /**
   * Read only to find out whether the turn changed records, which decides on the last button.
   */
  blocks: readonly ContentBlockEntry[];
  /** Whether nothing stands below the answer: then there is nothing to take back. */
  isLast: boolean;
}

/** Other ways on from an answer. */
export function AnswerActions({ sessionId, message, blocks, isLast }: AnswerActionsProps) {
  const { t } = useTranslation("chat");
  const isOwn = useIsOwnSession(sessionId);
  // Comes after the hooks, which React needs in the same order on every render.
  if (!isOwn) return null;
  const { id } = message;
  const hasRecords = hasChangedRecords(blocks.map(({ block }) => block));
  // An answer can't be sent again itself, so the question that led to it is looked up first. If
  // none is found, the press does nothing.
  const again = async () => {
    const question = await findQuestion(sessionId, id);
    if (question) await resendMessage(sessionId, question);
  };
  // Reads the space at the moment of the press, not through a subscription, so the buttons aren't
  // drawn again when the session changes. Without a space, no fork starts.
  const fork = () => {
    const spaceId = useChatStore.getState().getSessionById(sessionId)?.space_id;
    if (spaceId) void forkSession(spaceId, sessionId, id);
  };
  return (
    <>
      <Action
        icon={<RotateCw />}
        label={t("messageActions.regenerate", "重新生成")}
        explanation={t("messageActions.regenerateTooltip", "重新生成回复，将重新执行上一条指令")}
        onPress={() => void again()}
      />
      {!isLast && (
        <Action
          icon={<History />}
          isLong
          label={t("rewind.simpleTitle", "回退到此消息")}
          explanation={t(
            "checkpoint.rollbackToThisTooltip",
            "回退对话到此处：移除之后的消息，并恢复工作区文件与资源",
          )}
          onPress={() =>
            void requestRewindPreview({ sessionId, targetMessageId: id, keep: "upTo", intent: "rollback" })
          }
        />
      )}
      <Action
        icon={<GitFork />}
        label={t("messageActions.fork", "分叉")}
        explanation={t("session.forkFromHereHint", "将复制本条及之前的全部消息到新会话（不包含其后消息）")}
        onPress={fork}
      />
      {hasRecords && (
        <IconButton
          size="small"
          label={t(
            "checkpoint.rollbackAgentRunTooltip",
            "撤销本轮 AI 对文档、表格等资源的改动（对话消息不受影响）",
          )}
          onClick={() => void rollbackAgentRun(sessionId, { message_id: id })}
        >
          <Table2 size={14} />
        </IconButton>
      )}
    </>
  );
}

interface ActionProps {
  icon: ReactNode;
  label: string;
  explanation: string;
  /**
   * Makes the label wait for a wider footer before it shows. While it is hidden, the button still
   * carries it as its aria-label, so its name isn't lost.
   */
  isLong?: boolean;
  onPress: () => void;
}

/** A button with its name where the line has room for that, beside what the turn has changed. */
const Action = ({ icon, label, explanation, isLong = false, onPress }: ActionProps) => (
  <Button
    size="small"
    variant="quiet"
    aria-label={label}
    title={explanation}
    onClick={onPress}
    className="shrink-0 gap-1.5 px-1.5 text-xs [&_svg]:size-3.5"
  >
    {icon}
    <span className={isLong ? "hidden @2xl/footer:inline" : "hidden @md/footer:inline"}>{label}</span>
  </Button>
);

/** The same beside the person's own words. */
export function QuestionActions({ sessionId, message }: { sessionId: string; message: ChatMessage }) {
  const { t } = useTranslation("chat");
  const isOwn = useIsOwnSession(sessionId);
  // A message still on its way gets no buttons; any other status, or none, lets them show.
  if (!isOwn || message.sendStatus === "sending") return null;
  // Fills the composer before moving the focus there. The composer is addressed by the
  // conversation's scope key, but the focus by the bare session id. No rewind is requested at this
  // point.
  const edit = () => {
    rewriteInComposer(conversationScopeKey(sessionId), message);
    chatActions().focusComposer(sessionId);
  };
  // The message is the boundary, and keep tells which side of it the conversation ends on:
  // "before" here, where the button beside an answer asks for "upTo".
  const goBack = () =>
    void requestRewindPreview({
      sessionId,
      targetMessageId: message.id,
      keep: "before",
      intent: "rollback",
    });
  return (
    <>
      <IconButton size="small" label={t("checkpoint.edit", "编辑并重新发送")} onClick={edit}>
        <Pencil size={14} />
      </IconButton>
      <IconButton size="small" label={t("rewind.simpleTitle", "回退到此消息")} onClick={goBack}>
        <History size={14} />
      </IconButton>
    </>
  );
}
