/*
 * Lets a colleague follow a shared task and, if allowed, write to its agent. The panel attaches
 * the session's stream and loads its messages in two separate effects, and the message view finds
 * them by session id. Text and send attempt live in the composer state under the conversation's
 * scope key, not in the component. A send opens an attempt, shows the message at once, starts the
 * run and then reconciles the session's messages; the attempt's message id links these steps.
 */
import { ArrowUp, MonitorOff } from "lucide-react";
import { useCallback, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { SHARE_LIMITS } from "#protocol/api/sessionShare.ts";
import {
  changeComposer,
  closeAttempt,
  composerContent,
  noteListed,
  openAttempt,
  useComposerContent,
} from "#src/chat/runtime/composerState.ts";
import { removeMessages } from "#src/chat/runtime/messageWriteGate.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { reconcileSessionMessages } from "#src/chat/runtime/sessionMessages.ts";
import { ReturnedNotice } from "#src/chat/composer/returnedNotice.tsx";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { buildUserContentBlocks } from "#src/chat/runtime/userMessages.ts";
import { loadMoreMessages, loadSessionMessages } from "#src/chat/sessions/messageLoading.ts";
import { MessagesPending } from "#src/chat/sessions/messagesPending.tsx";
import { MessageView } from "#src/chat/view/messageView.tsx";
import { WaitingForPerson } from "#src/chat/view/waitingForPerson.tsx";
import { messageOf } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { IconButton } from "#src/ui/button.tsx";
import { BareTextarea } from "#src/ui/input.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { SharedWorkbenchReferenceStrip } from "./shared/referenceStrip.tsx";

const log = createLogger("SharedTask");

interface SharedTaskPanelProps {
  sessionId: string;
  shareId: string;
  tabScopeKey: string;
  /** Whether this person may speak to the agent. */
  canWrite: boolean;
  /** The owner whose computer, on which the agent works, can't be reached. */
  awayOwner: string | undefined;
}

/** A colleague's task, followed while its agent works on their computer. */
export function SharedTaskPanel(props: SharedTaskPanelProps) {
  const { sessionId, shareId, tabScopeKey, canWrite, awayOwner } = props;
  const { t } = useTranslation("chat");
  // What `attachMainStream` returns serves as the effect's cleanup, so a change of session or
  // share ends the old attachment before the next one starts.
  useEffect(() => attachMainStream(sessionId, { shareId }), [sessionId, shareId]);
  useEffect(() => {
    // A failed load is logged and goes no further; without this catch it would be an unhandled
    // rejection.
    loadSessionMessages(sessionId).catch((error) => log.info("a shared task has ended:", error));
  }, [sessionId]);
  const loadMore = useCallback(() => void loadMoreMessages(sessionId), [sessionId]);
  return (
    <>
      <MessageView
        sessionId={sessionId}
        tabScopeKey={tabScopeKey}
        onLoadMore={loadMore}
        empty={<MessagesPending sessionId={sessionId} />}
      />
      <div className="mx-auto flex w-full max-w-190 flex-col gap-2 px-5 pb-3">
        <WaitingForPerson key={sessionId} sessionId={sessionId} />
        {canWrite && awayOwner && (
          <StatusNotice
            tone="warning"
            size="sm"
            role="status"
            icon={<MonitorOff size={14} aria-hidden />}
            description={t("input.ownerAway", "暂时连不上 {{name}} 的电脑。恢复连接后，Agent 就能回答你。", {
              name: awayOwner,
            })}
          />
        )}
        {canWrite && <SharedTaskComposer sessionId={sessionId} shareId={shareId} />}
      </div>
    </>
  );
}

/** Where a colleague writes in a shared task: words alone, as mode, model and files are the owner's. */
function SharedTaskComposer({ sessionId, shareId }: { sessionId: string; shareId: string }) {
  const { t } = useTranslation("chat");
  const scopeKey = conversationScopeKey(sessionId);
  const text = useComposerContent(scopeKey, (content) => content.text);
  // Read from the shared attempt and not from local state, so it still holds if the composer is
  // mounted anew during a send.
  const isSending = useComposerContent(scopeKey, ({ attempt }) => attempt?.isOpen === true);
  const canSend = text.trim() !== "" && !isSending;
  const send = async () => {
    // Reads the store at the moment of the call, since the text of the last render may lag behind
    // it. Enter comes here without a look at `canSend`, so the checks have to be made again.
    const message = composerContent(scopeKey).text.trim();
    // Text of blanks alone trims to an empty string, and no attempt is opened for it. Where
    // `openAttempt` gives nothing, the send also ends before anything is shown.
    const attempt = message && openAttempt(scopeKey);
    if (!attempt) return;
    let isAccepted = false;
    showOwn(sessionId, attempt.messageId, message);
    noteListed(attempt.messageId);
    try {
      const options = { clientMessageId: attempt.messageId, organizationId: "" };
      const answer = await getSessionController(sessionId).startRun({ message, options });
      // Set before the reconcile below, so that an error from there finds `true` and leaves the
      // accepted message in the list.
      isAccepted = answer.success;
      // A refusal arrives as an answer and not as an exception; throwing it leads both kinds of
      // failure through one catch.
      if (!answer.success) throw new Error(answer.error);
      await reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "sent" });
    } catch (error) {
      log.warn("a message to a shared task did not go:", error);
      if (!isAccepted) removeMessages(sessionId, [attempt.messageId], "not-sent");
      toast.error(t("messages.sendFailed", "发送失败：{{message}}", { message: messageOf(error) }));
    } finally {
      // Runs after success and failure alike, as an attempt left open would keep `isSending` true
      // and the button loading.
      closeAttempt(attempt.messageId, isAccepted);
    }
  };
  return (
    <div className="rounded-sheet border border-line-strong bg-raised focus-within:border-muted/70">
      <ReturnedNotice scopeKey={scopeKey} />
      <SharedWorkbenchReferenceStrip sessionId={sessionId} shareId={shareId} />
      <div className="flex items-end gap-1 p-1.5">
        <BareTextarea
          rows={1}
          value={text}
          maxLength={SHARE_LIMITS.message}
          aria-label={t("input.sharedTask", "给这个任务的 Agent 写消息")}
          placeholder={t("input.sharedTask", "给这个任务的 Agent 写消息")}
          onChange={({ target }) => changeComposer(scopeKey, { text: target.value })}
          onKeyDown={(event) => {
            // Shift+Enter falls through to the textarea, which adds a line. For a plain Enter the
            // default is stopped, or a line break would be written besides the send.
            if (typedKey(event) !== "Enter" || event.shiftKey) return;
            event.preventDefault();
            void send();
          }}
          className="max-h-60 min-w-0 flex-1 resize-none bg-transparent px-1.5 py-1 [field-sizing:content] outline-none placeholder:text-faint"
        />
        <IconButton
          variant={canSend || isSending ? "primary" : "ghost"}
          className={canSend || isSending ? undefined : "bg-hover"}
          label={t("input.sendTitle", "发送（Enter）")}
          disabled={!canSend && !isSending}
          loading={isSending}
          onClick={() => void send()}
        >
          <ArrowUp size={16} strokeWidth={2.25} />
        </IconButton>
      </div>
    </div>
  );
}

/** Shows a changed message at once, until the agent's own copy is there. */
function showOwn(sessionId: string, id: string, content: string): void {
  // The same id goes to the run as `clientMessageId`, so this entry and the agent's copy have
  // something in common to be matched by. A failed send removes the entry by that id too.
  useChatStore.getState().upsertObservedUserMessage(sessionId, {
    id,
    client_event_id: id,
    role: "user",
    content,
    created_at: new Date().toISOString(),
    sendStatus: "sending",
    content_blocks_json: buildUserContentBlocks(content),
  });
}
