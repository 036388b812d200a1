import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { ConversationAbout } from "./about/about.tsx";
import { MessageQuestionDialog } from "./actions/messageQuestionDialog.tsx";
import { IMComposer } from "./composer/composer.tsx";
import { IMDropZone } from "./composer/dropZone.tsx";
import { IMMessageList } from "./list/messageList.tsx";
import type { IMMessage } from "./model/messages.ts";
import { ConnectionState } from "./panel/connectionState.tsx";
import { CONTENT_TABS } from "./panel/contentTabs.ts";
import {
  type ComposerTask,
  type MessageHandlers,
  MessageHandlersContext,
  type MessageQuestion,
} from "./panel/handlers.ts";
import { ConversationHead, MESSAGES_TAB } from "./panel/head.tsx";
import { ReadOnlyNote } from "./panel/readOnlyNote.tsx";
import { PinnedMessagesBar } from "./pins/pinnedMessagesBar.tsx";
import { ReplyThreadPanel } from "./thread/replyThreadPanel.tsx";
import { useSteadyConversation } from "./useConversations.ts";
import { useIMStore } from "./useIMStore.ts";

export interface KivChatPanelProps {
  conversationId: string;
  isInSight: boolean;
}

/** One conversation: what was said, the field for what comes next, and beside it who is there. */
export function KivChatPanel({ conversationId, isInSight }: KivChatPanelProps) {
  useEffect(
    () => (isInSight ? useIMStore.getState().watchConversation(conversationId) : undefined),
    [conversationId, isInSight],
  );
  const [isAboutOpen, setAboutOpen] = useState(false);
  const about = useRef<HTMLElement>(null);
  const conversation = useSteadyConversation(conversationId);
  if (!conversation) return null;
  // in a narrow pane it lies over the conversation, to which the person has turned
  const makeRoom = () => {
    if (about.current && getComputedStyle(about.current).position === "absolute") setAboutOpen(false);
  };
  return (
    <div className="@container relative flex min-h-0 flex-1">
      <Conversation
        key={conversationId}
        conversationId={conversationId}
        isInSight={isInSight}
        isAboutOpen={isAboutOpen}
        onAbout={() => setAboutOpen(!isAboutOpen)}
        onTurnTo={makeRoom}
      />
      {isAboutOpen && (
        <ConversationAbout ref={about} conversation={conversation} onClose={() => setAboutOpen(false)} />
      )}
    </div>
  );
}

interface ConversationProps extends KivChatPanelProps {
  isAboutOpen: boolean;
  onAbout: () => void;
  /** The person goes on with the conversation itself. */
  onTurnTo: () => void;
}

function Conversation({ conversationId, isInSight, isAboutOpen, onAbout, onTurnTo }: ConversationProps) {
  const conversation = useSteadyConversation(conversationId)!;
  const [tab, setTab] = useState(MESSAGES_TAB);
  const [task, setTask] = useState<ComposerTask | null>(null);
  const [pane, setPane] = useState<HTMLElement | null>(null);
  const [threadRoot, setThreadRoot] = useState<IMMessage | null>(null);
  const [question, setQuestion] = useState<MessageQuestion | null>(null);
  const handlers = useMemo<MessageHandlers>(
    () => ({
      onReply: (message) => setTask({ kind: "reply", message }),
      onEdit: (message) => setTask({ kind: "edit", message }),
      onReEdit: (message) => setTask({ kind: "rewrite", message }),
      onOpenReplyThread: setThreadRoot,
      onAsk: setQuestion,
    }),
    [],
  );
  const endTask = useCallback(() => setTask(null), []);
  const OtherContent = CONTENT_TABS.find(({ id }) => id === tab)?.View;
  return (
    <MessageHandlersContext value={handlers}>
      <div
        ref={setPane}
        onFocus={onTurnTo}
        onPointerDown={onTurnTo}
        className="relative flex min-w-0 flex-1 flex-col overflow-clip"
      >
        <ConversationHead
          conversation={conversation}
          tab={tab}
          onTab={setTab}
          isAboutOpen={isAboutOpen}
          onAbout={onAbout}
        />
        {OtherContent ? (
          <OtherContent conversation={conversation} />
        ) : (
          <IMDropZone conversationId={conversationId} isOpen={conversation.can_send}>
            <PinnedMessagesBar conversationId={conversationId} canManage={conversation.can_send} />
            <div className="relative flex min-h-0 flex-1 flex-col">
              <ConnectionState />
              <IMMessageList conversationId={conversationId} isInSight={isInSight} />
            </div>
            {conversation.can_send ? (
              <IMComposer conversationId={conversationId} task={task} onTaskEnd={endTask} />
            ) : (
              <ReadOnlyNote conversation={conversation} />
            )}
          </IMDropZone>
        )}
        <ReplyThreadPanel
          root={threadRoot}
          canWrite={conversation.can_send}
          container={pane}
          onClose={() => setThreadRoot(null)}
        />
        <MessageQuestionDialog question={question} onClose={() => setQuestion(null)} />
      </div>
    </MessageHandlersContext>
  );
}
