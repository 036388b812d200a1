import { type ClipboardEvent, type KeyboardEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { addFiles } from "#src/chat/runtime/chatAttachments.ts";
import { changeComposer, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { contextRefFromReference, takeOutReferences } from "#src/chat/runtime/conversationReference.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { holdsUpAgent } from "#src/chat/runtime/answerApproval.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { cx } from "#src/ui/className.ts";
import { typedKey } from "#src/ui/ime.ts";
import { BareTextarea } from "#src/ui/input.tsx";
import { Suggestions } from "#src/ui/suggestions.tsx";
import { MAX_MESSAGE_LENGTH } from "../constants.ts";
import { useAgentMode } from "../controls/agentMode.tsx";
import type { WritingPlace } from "../controls/turnModel.ts";
import { pastedFiles } from "#src/services/pastedFiles.ts";
import { endsWithPlan, resolveComposerPlaceholder } from "./resolveComposerPlaceholder.ts";
import { takeFocus } from "./takeFocus.ts";
import { tellObstacle } from "../send/obstacle.ts";
import { SkillTokenHighlight } from "../slash/tokenHighlight.tsx";
import { SlashSources, useSlash } from "../slash/useSlash.tsx";
import { useMentions } from "./useMentions.tsx";
import { useNextMessage } from "./useNextMessage.ts";
import { useTypedWord } from "./useTypedWord.ts";

export interface ComposerTextareaProps {
  scopeKey: string;
  sessionId: string | null;
  spaceId: string;
  /** The person has pressed Enter; with Shift it begins a new line. */
  onEnter: () => void;
}

/** The text itself. The browser's own undo serves it, each conversation for itself. */
export function ComposerTextarea({ scopeKey, sessionId, spaceId, onEnter }: ComposerTextareaProps) {
  const { t } = useTranslation("chat");
  const text = useComposerContent(scopeKey, (content) => content.text);
  const word = useTypedWord(text);
  const { follow } = word;
  const mentions = useMentions({ scopeKey, spaceId, word });
  const slash = useSlash({ sessionId, text, word, onSend: onEnter });
  const offered = word.command ? slash : mentions;
  const marks = useRef<HTMLDivElement>(null);
  const hasToWait = useNextMessage(scopeKey, onEnter);
  const send = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (typedKey(event) !== "Enter" || event.shiftKey) return;
    if (!event.repeat && hasToWait(event.currentTarget)) return;
    event.preventDefault();
    if (!event.repeat) onEnter();
  };
  const handlePaste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData("text/plain");
    const conversations = takeOutReferences(pasted.slice(0, MAX_MESSAGE_LENGTH));
    if (conversations.found.length > 0) {
      event.preventDefault();
      for (const each of conversations.found) addContextRef(scopeKey, contextRefFromReference(each));
      // with the browser's own undo, as any pasted text
      if (conversations.words) document.execCommand("insertText", false, conversations.words);
      return;
    }
    const files = pastedFiles(event.clipboardData);
    // millions of letters would hold up the window with each further one, and can't be sent
    const isTooLong = pasted.length > MAX_MESSAGE_LENGTH;
    if (files.length === 0 && !isTooLong) return;
    event.preventDefault();
    if (files.length > 0) addFiles(scopeKey, files);
    else tellObstacle("too-long");
  };
  const placeholder = usePlaceholder({ scopeKey, sessionId });
  return (
    <Suggestions
      entries={offered.entries}
      onPick={offered.onPick}
      onDismiss={word.dismiss}
      label={word.command ? t("skillSlash.title", "Skill") : t("input.mention", "引用打开的内容")}
    >
      {({ wiring, readKey }) => (
        <div className="relative">
          <SkillTokenHighlight ref={marks} text={text} spans={slash.spans} />
          {/(?<!\S)\//.test(text) && <SlashSources {...{ scopeKey, sessionId, spaceId }} />}
          <BareTextarea
            key={scopeKey}
            ref={takeFocus}
            {...wiring}
            rows={1}
            data-chat-input-textarea="true"
            data-session-id={sessionId ?? ""}
            data-space-id={spaceId}
            data-scope-key={scopeKey}
            aria-label={placeholder}
            placeholder={placeholder}
            value={text}
            onChange={({ target }) => {
              changeComposer(scopeKey, { text: target.value });
              follow.typed(target);
            }}
            onSelect={({ currentTarget }) => follow.moved(currentTarget)}
            onBlur={follow.left}
            onKeyDown={(event) => readKey(event) || slash.readKey(event) || send(event)}
            onScroll={({ currentTarget }) => marks.current?.scrollTo(0, currentTarget.scrollTop)}
            onPaste={handlePaste}
            className={cx(
              "relative block max-h-65 w-full resize-none bg-transparent px-3 pt-2.5 pb-1.5 outline-none [field-sizing:content] placeholder:text-faint",
              // a task is more than a line
              !sessionId && "min-h-18",
            )}
          />
        </div>
      )}
    </Suggestions>
  );
}

function usePlaceholder(place: WritingPlace): string {
  const { t } = useTranslation("chat");
  const { sessionId } = place;
  const id = sessionId ?? "";
  const isBusy = useSessionBusy(sessionId);
  const isApprovalPending = useChatStore((state) =>
    holdsUpAgent(state.pendingApprovalBySessionId[id], isBusy),
  );
  const isQuestionPending = useChatStore((state) => Boolean(state.pendingAskUserBySessionId[id]));
  const hasPlan = useChatStore((state) => endsWithPlan(state.messagesBySessionId[id]));
  const agentMode = useAgentMode(place);
  const agentId = useChatStore((state) => state.getSessionById(id)?.agent_id);
  const agent = useAgentStore((state) => (agentId ? state.agents[agentId] : state.selectedAgent));
  const agentName = agent?.name?.trim() || t("input.defaultAgentName", "Agent");
  return t(resolveComposerPlaceholder({ isApprovalPending, isQuestionPending, isBusy, agentMode, hasPlan }), {
    agentName,
  });
}
