import { ArrowUp, Square } from "lucide-react";
import type { KeyboardEvent } from "react";
import { useTranslation } from "react-i18next";
import { changeComposer, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { IconButton } from "#src/ui/button.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { ConnectModelCard, useHasNoModel } from "./controls/connectModel.tsx";
import { ModelBar } from "./controls/modelBar.tsx";
import { takeFocus } from "./text/takeFocus.ts";
import { type SendTurn, submitComposer } from "./submitComposer.ts";

export interface ComposerProps {
  /** What is written belongs to it: a conversation, or the new task of a space. */
  scopeKey: string;
  /** Null for a new task. */
  sessionId: string | null;
  spaceId: string;
  onSend: SendTurn;
  onStop: () => void;
}

/** Where people write to an agent. */
export function Composer({ scopeKey, sessionId, spaceId, onSend, onStop }: ComposerProps) {
  const { t } = useTranslation("chat");
  const content = useComposerContent(scopeKey);
  const isBusy = useSessionBusy(sessionId);
  const isSending = content.attempt?.isOpen === true;
  const hasNoModel = useHasNoModel();
  const canSend = content.text.trim() !== "" && !hasNoModel;
  const send = () => {
    if (canSend) void submitComposer(scopeKey, onSend);
  };
  const handleKeyDown = (event: KeyboardEvent) => {
    if (typedKey(event) !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  };
  return (
    <div className="flex flex-col gap-1.5">
      <ConnectModelCard />
      <div className="rounded-sheet border border-line-strong bg-raised focus-within:border-muted/70">
        <textarea
          key={scopeKey}
          rows={1}
          ref={takeFocus}
          data-chat-input-textarea="true"
          data-session-id={sessionId ?? ""}
          data-space-id={spaceId}
          aria-label={t("input.placeholderDefault", { agentName: t("input.defaultAgentName", "Agent") })}
          placeholder={
            isBusy
              ? t("input.placeholderStreaming", "Agent 工作中，新消息会排队发送")
              : t("input.placeholderDefault", "给 {{agentName}} 布置任务", {
                  agentName: t("input.defaultAgentName", "Agent"),
                })
          }
          value={content.text}
          onChange={(event) => changeComposer(scopeKey, { text: event.target.value })}
          onKeyDown={handleKeyDown}
          className="block max-h-65 w-full resize-none bg-transparent px-3 pt-2.5 pb-1.5 outline-none [field-sizing:content] placeholder:text-faint"
        />
        <div className="flex items-center justify-end gap-1 px-1.5 pb-1.5">
          {isBusy && (
            <IconButton label={t("input.stopTitle", "停止 Agent")} onClick={onStop} className="bg-selected">
              <Square size={12} fill="currentColor" />
            </IconButton>
          )}
          {(!isBusy || canSend) && (
            <IconButton
              label={isSending ? t("input.sending", "发送中") : t("input.sendTitle", "发送（Enter）")}
              variant={canSend ? "primary" : "ghost"}
              loading={isSending}
              disabled={!canSend}
              onClick={send}
            >
              <ArrowUp size={16} />
            </IconButton>
          )}
        </div>
      </div>
      <div className="ml-1 flex min-w-0 items-center gap-0.5">
        <ModelBar scopeKey={scopeKey} sessionId={sessionId} />
      </div>
    </div>
  );
}
