/*
 * Lays out the whole writing area of a conversation or a new task: notices and waiting work on
 * top, the sheet with the text field and its buttons in the middle, and the row for agent,
 * workspace and model beneath. What is written lives in a store under scopeKey, not in these
 * components, so the notices, the field and the length count each look up their own share by that
 * key. New text goes through submitComposerMessage to sendTurn, while a message that already waits
 * takes its own path through interruptAndPromoteHostPending. A null sessionId means a new task and
 * leaves out the parts that need a conversation.
 */
import { Paperclip, Pencil, X } from "lucide-react";
import { type ChangeEvent, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { addFiles } from "#src/chat/runtime/chatAttachments.ts";
import { useComposerRoom } from "#src/chat/runtime/composerRoom.ts";
import { changeComposer, endRewrite, isBlank, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { isForChildren, listExperts } from "#src/chat/runtime/experts.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { HostPendingSend } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { AgentChoice } from "#src/chat/sessions/agentChoice.tsx";
import { WorkspaceChoice } from "#src/chat/sessions/workspaceChoice.tsx";
import { BackgroundTasks } from "#src/chat/view/backgroundTasks.tsx";
import { ReplyQuotePreview } from "#src/chat/view/replyQuotePreview.tsx";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { ComposerParts } from "./attachmentChips.tsx";
import { COUNTED_LENGTH, MAX_MESSAGE_LENGTH } from "./constants.ts";
import { ContextRing } from "./controls/contextRing.tsx";
import { BudgetNotice } from "./controls/budgetNotice.tsx";
import { ConnectModelCard, useHasNoModel } from "./controls/connectModel.tsx";
import { MentionButton } from "./controls/mentionButton.tsx";
import { ModelBar } from "./controls/modelBar.tsx";
import { PermissionModeMenu } from "./controls/permissionModeMenu.tsx";
import { SubagentTeamPopover } from "./controls/subagentTeamPopover.tsx";
import { ComposerTextarea } from "./field/composerTextarea.tsx";
import { focusComposer } from "./focusComposer.ts";
import { useComposerPresetEvents } from "./presets/presetEvents.ts";
import { SendQueuePanel, useWaitingMessages } from "./queue/sendQueuePanel.tsx";
import { interruptAndPromoteHostPending } from "./queue/queuedMessages.ts";
import { ReturnedNotice } from "./returnedNotice.tsx";
import { sendTurn } from "./send/sendTurn.ts";
import { ComposerSendBar } from "./controls/composerSendBar.tsx";
import { SnapshotButton } from "./snapshots/snapshotButton.tsx";
import { stopFromComposer } from "./send/stopFromComposer.ts";
import { hasJustSent, submitComposerMessage } from "./send/submitComposerMessage.ts";
import { TodoProgressStrip } from "./todo/todoProgressStrip.tsx";
import { VoiceButton } from "./voice/voiceButton.tsx";
import { useWhyNotContinue } from "./todo/useWhyNotContinue.ts";

/**
 * These three load their code through a dynamic import. Each is rendered inside LateParts and only
 * under a condition: an expert exists, one is for children, or a preset is set.
 */
const ExpertSwitch = late(() => import("./experts/expertSwitch.tsx"));
const KidsAppRow = late(() => import("./experts/kidsAppRow.tsx"));
const ComposerPresetCard = late(() => import("./presets/presetCard.tsx"));

export interface ComposerPlace {
  /** The place to which the text belongs: a conversation, or the new task of a space. */
  scopeKey: string;
  /** The conversation to write in; null for a new task. */
  sessionId: string | null;
  spaceId: string;
  organizationId: string;
}

/** Where people write to an agent; above it, what the agent is at and what waits. */
export function Composer(place: ComposerPlace) {
  const { t } = useTranslation("chat");
  const { scopeKey, sessionId, spaceId } = place;
  // Hooks must run on every render, so this one stands above the check for a conversation,
  // although only the strip inside that check uses its result.
  const whyNotContinue = useWhyNotContinue(scopeKey, sessionId);
  const { isShown } = useComposerRoom(sessionId ?? "");
  useComposerPresetEvents(scopeKey);
  // The strip and the task list carry the conversation's id in their keys, so React mounts them
  // afresh for another conversation and no local state crosses over. The "tasks:" prefix keeps the
  // two sibling keys apart. The sheet only gets a class while it is not shown; it stays mounted.
  return (
    <div className="flex flex-col gap-1.5">
      {sessionId && (
        <>
          <TodoProgressStrip
            key={sessionId}
            sessionId={sessionId}
            whyNotContinue={whyNotContinue}
            onContinue={() => void sendTurn(place, { message: t("card.todoContinuePrompt") })}
          />
          <BackgroundTasks key={`tasks:${sessionId}`} sessionId={sessionId} scopeKey={scopeKey} />
          <SendQueuePanel sessionId={sessionId} />
        </>
      )}
      {listExperts().some(isForChildren) && (
        <LateParts>
          <KidsAppRow scopeKey={scopeKey} sessionId={sessionId} spaceId={spaceId} />
        </LateParts>
      )}
      <ConnectModelCard />
      <BudgetNotice scopeKey={scopeKey} sessionId={sessionId} />
      <div className={cx(!isShown && "makes-room")}>
        <Sheet {...place} />
      </div>
      <div className="ml-1 flex min-w-0 items-center gap-0.5">
        <AgentChoice scopeKey={scopeKey} sessionId={sessionId} spaceId={spaceId} />
        {!sessionId && <WorkspaceChoice spaceId={spaceId} />}
        <ModelBar scopeKey={scopeKey} sessionId={sessionId} />
        {sessionId && <SnapshotButton sessionId={sessionId} />}
      </div>
    </div>
  );
}

function Sheet(place: ComposerPlace) {
  const { scopeKey, sessionId, spaceId, organizationId } = place;
  const isEmpty = useComposerContent(scopeKey, isBlank);
  const hasPreset = useComposerContent(scopeKey, ({ preset }) => preset !== undefined);
  // Without an attempt this is false, so only an attempt that is still open counts as sending.
  const isSending = useComposerContent(scopeKey, ({ attempt }) => attempt?.isOpen === true);
  // The hook has to stay on the left of &&: behind !isEmpty it would be skipped for an empty
  // composer, and React would lose the order of hooks.
  const canSend = !useHasNoModel() && !isEmpty;
  const isBusy = useSessionBusy(sessionId);
  // Becomes true with the first content of a new task, and false again if that is cleared.
  const isFirstMessage = sessionId === null && !isEmpty;
  // Warms up the agent's runtime while the first message is still being written. The effect
  // depends on the boolean and not on the text, so further typing does not repeat the call;
  // clearing and starting again does. Without a bridge, engine or method the whole chain ends
  // quietly, and a rejected call is ignored because sending does not wait for it.
  useEffect(() => {
    if (isFirstMessage)
      void norvane()
        ?.agentEngine?.prewarmRuntime?.()
        .catch(() => undefined);
  }, [isFirstMessage]);
  // While an agent works, the newest waiting message is offered; otherwise the oldest. With a, b
  // and c waiting, slice(-1) gives c and slice(0) gives a. An empty queue gives undefined.
  const [waiting] = useWaitingMessages(sessionId).slice(isBusy ? -1 : 0);
  // During a run, a press right after a send does nothing. The text just sent may by then be the
  // waiting message, and a second quick Enter on the emptied field would interrupt the agent with
  // it.
  const promote = (message: HostPendingSend) => {
    if (!isBusy || !hasJustSent()) void interruptAndPromoteHostPending(message);
  };
  // Exists only while something waits, the composer is blank and no send is open. As soon as
  // something is written it is undefined, and Enter falls back to send.
  const sendWaiting = waiting && isEmpty && !isSending ? () => promote(waiting) : undefined;
  // The place is bound here, so submitComposerMessage only has to supply the turn. Nothing awaits
  // the promise.
  const send = () => void submitComposerMessage(scopeKey, sessionId, (turn) => sendTurn(place, turn));
  // A new task has no run to stop, so the press then does nothing but bring back the focus.
  const stop = () => {
    if (sessionId) void stopFromComposer(sessionId);
  };
  /** Buttons that vanish under the press would take the keyboard with them. */
  const thenWrite = (act: () => void) => () => {
    // Focus returns in the same press, without waiting for the result: send and stop only start
    // their work.
    act();
    focusComposer(sessionId);
  };
  // The container's name matters to ContextRing, which hides its figure visually once this box,
  // not the window, is narrower than 440px.
  return (
    <div className="@container/composer rounded-sheet border border-line-strong bg-raised focus-within:border-muted/70">
      <ReturnedNotice scopeKey={scopeKey} />
      {sessionId && <RewriteNotice scopeKey={scopeKey} sessionId={sessionId} />}
      <ReplyPreview scopeKey={scopeKey} sessionId={sessionId} />
      {hasPreset && (
        <LateParts>
          <ComposerPresetCard scopeKey={scopeKey} />
        </LateParts>
      )}
      <ComposerParts scopeKey={scopeKey} />
      <ComposerTextarea
        scopeKey={scopeKey}
        sessionId={sessionId}
        spaceId={spaceId}
        onEnter={sendWaiting ?? send}
      />
      <div className="flex items-center gap-1 px-1.5 pb-1.5">
        <div className="flex min-w-0 flex-1 items-center gap-0.5">
          <AttachButton scopeKey={scopeKey} onChosen={() => focusComposer(sessionId)} />
          <MentionButton scopeKey={scopeKey} sessionId={sessionId} spaceId={spaceId} />
          <PermissionModeMenu scopeKey={scopeKey} spaceId={spaceId} sessionId={sessionId} />
          {listExperts().length > 0 && (
            <LateParts>
              <ExpertSwitch scopeKey={scopeKey} sessionId={sessionId} spaceId={spaceId} />
            </LateParts>
          )}
          {sessionId && <SubagentTeamPopover sessionId={sessionId} organizationId={organizationId} />}
        </div>
        <TextLength scopeKey={scopeKey} />
        <ContextRing scopeKey={scopeKey} sessionId={sessionId} />
        <VoiceButton scopeKey={scopeKey} sessionId={sessionId} />
        <ComposerSendBar
          canSend={canSend}
          isSending={isSending}
          isBusy={isBusy}
          onSend={thenWrite(send)}
          onStop={thenWrite(stop)}
          onSendWaiting={sendWaiting}
        />
      </div>
    </div>
  );
}

/**
 * The browser's own file field stays hidden; the visible button opens it by clicking it through
 * the ref.
 */
function AttachButton({ scopeKey, onChosen }: { scopeKey: string; onChosen: () => void }) {
  const { t } = useTranslation("chat");
  const picker = useRef<HTMLInputElement>(null);
  const take = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // The spread copies the files into an array before the field is cleared below, because
    // clearing empties the input's own list. No list at all counts as no files.
    addFiles(scopeKey, [...(target.files ?? [])]);
    // the same file may be chosen again
    target.value = "";
    onChosen();
  };
  return (
    <>
      <input ref={picker} type="file" multiple hidden onChange={take} />
      <IconButton label={t("input.attach", "添加文件")} onClick={() => picker.current?.click()}>
        <Paperclip size={15} strokeWidth={1.75} />
      </IconButton>
    </>
  );
}

function TextLength({ scopeKey }: { scopeKey: string }) {
  // Counts UTF-16 units, as JavaScript strings do, so many emoji count as two or more.
  const length = useComposerContent(scopeKey, ({ text }) => text.length);
  // At 500 nothing shows; at 501 the bare number does; from 100,001 on, the limit stands beside it
  // in the danger colour. This only displays the length and holds nothing back.
  if (length <= COUNTED_LENGTH) return null;
  const isTooLong = length > MAX_MESSAGE_LENGTH;
  const format = (value: number) => value.toLocaleString(getCurrentLanguage());
  return (
    <span className={cx("px-1 text-xs tabular-nums", isTooLong ? "text-danger" : "text-faint")}>
      {isTooLong ? `${format(length)} / ${format(MAX_MESSAGE_LENGTH)}` : format(length)}
    </span>
  );
}

/** What is written goes in the place of a message that was sent: nothing is taken back before it is sent itself. */
function RewriteNotice({ scopeKey, sessionId }: { scopeKey: string; sessionId: string }) {
  const { t } = useTranslation("chat");
  // Holds the id of the sent message that is being replaced, or nothing when the text is a new
  // message.
  const rewrites = useComposerContent(scopeKey, (content) => content.rewrites);
  if (!rewrites) return null;
  const end = () => {
    // Read at the moment of the press, so this notice need not subscribe to the messages. If they
    // are not loaded or the message is gone, endRewrite gets undefined in its place.
    const messages = useChatStore.getState().messagesBySessionId[sessionId];
    endRewrite(
      scopeKey,
      messages?.find(({ id }) => id === rewrites),
    );
    focusComposer(sessionId);
  };
  return (
    <div className="flex items-center gap-2 border-b border-line py-1 pr-1 pl-3 text-sm text-muted">
      <Pencil size={14} aria-hidden className="shrink-0" />
      <span className="min-w-0 flex-1">
        {t("input.rewrites", "正在编辑已发送的消息。发送后，对话会从那里重新开始。")}
      </span>
      <IconButton size="small" label={t("input.endRewrite", "取消编辑")} onClick={end}>
        <X size={14} />
      </IconButton>
    </div>
  );
}

function ReplyPreview({ scopeKey, sessionId }: Pick<ComposerPlace, "scopeKey" | "sessionId">) {
  const { t } = useTranslation("chat");
  // The target is spread into the preview's props, so its fields have to match what
  // ReplyQuotePreview takes. Cancelling sets only replyTo and passes no other field.
  const target = useComposerContent(scopeKey, ({ replyTo }) => replyTo);
  if (!target) return null;
  return (
    <ReplyQuotePreview sessionId={sessionId ?? ""} {...target} className="mx-3 mt-2.5">
      <IconButton
        size="small"
        label={t("reply.cancel", "取消引用")}
        onClick={() => changeComposer(scopeKey, { replyTo: undefined })}
      >
        <X size={14} />
      </IconButton>
    </ReplyQuotePreview>
  );
}
