/*
 * Draws one agent turn from its messages, and a placeholder where a turn has yet to start. Blocks
 * come from the chat runtime store while a message is open there, and from the message itself
 * otherwise; the results map is derived from those same blocks, and both go down to the timeline.
 * What follows the timeline depends on whether the turn is live, last or continued: signs of
 * ongoing work, an error, or the artifacts and footer. Session id and tab scope are handed on
 * unchanged.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useShallow } from "zustand/react/shallow";
import { subagentOf } from "#protocol/agent/subagents.ts";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { TurnArtifactsCard } from "../results/turnArtifactsCard.tsx";
import { BlockTimeline, resultsById } from "./blockTimeline.tsx";
import { isPassive, resolveTailActivity } from "./groupToolEntries.ts";
import { RunError } from "./runError.tsx";
import { useHeldWhileSelecting } from "./selectionHold.ts";
import { MessageFooter } from "./messageFooter.tsx";
import { AgentAwaitingThought } from "./agentAwaitingThought.tsx";

export interface AssistantTurnProps {
  /** The turn's messages, one for each of the agent's steps. */
  messages: readonly ChatMessage[];
  /** The messages that stand in rows above, with the agent's name. */
  earlier: readonly ChatMessage[];
  /** Whether the turn's end stands below. */
  isContinued: boolean;
  sessionId: string;
  tabScopeKey: string | null;
  /** Whether nothing stands below the turn in the conversation. */
  isLast: boolean;
}

/** All that an agent did and said until the person's next word. */
export function AssistantTurn({
  messages,
  earlier,
  isContinued,
  sessionId,
  tabScopeKey,
  isLast,
}: AssistantTurnProps) {
  // The hook stands left of the && so that it runs on every render. With isLast in front, a turn
  // that stops being the last would skip the hook and break React's hook order.
  const isLive = useSessionBusy(sessionId) && isLast;
  const blocks = useHeldWhileSelecting(useBlocks(sessionId, messages));
  // Built from the held blocks and not from the store, so that a call and its result are taken
  // from the same state of the turn.
  const results = useMemo(() => resultsById(blocks), [blocks]);
  // A turn needs at least one message. With an empty list this would be undefined, and reading
  // last.id below would throw.
  const last = messages.at(-1)!;
  // True while the store has an open entry for the last message. Without one, the activity given
  // to AgentAwaitingThought is undefined, which differs from "none", the value for an open message
  // that shows nothing yet.
  const isWriting = useChatRuntimeStore(
    ({ openMessagesBySessionId }) => openMessagesBySessionId[sessionId]?.[last.id] !== undefined,
  );
  const { name, avatar } = useSpeaker(messages[0]);
  // The parts below the timeline exclude one another by isLive. A live turn gets the broken answer
  // and the awaiting line. A finished one gets the error if it is last, and the artifacts and
  // footer unless it is continued below; then the part that holds the end shows them, with the
  // earlier messages put in front.
  return (
    <article aria-label={name} className="group/turn flex flex-col gap-2">
      {earlier.length === 0 && !subagentOf(sessionId) && <TurnAgentBadge name={name} avatar={avatar} />}
      <BlockTimeline
        messages={messages}
        blocks={blocks}
        results={results}
        sessionId={sessionId}
        tabScopeKey={tabScopeKey}
        isLive={isLive}
      />
      {isLive && <BrokenAnswer message={last} sessionId={sessionId} tabScopeKey={tabScopeKey} />}
      {isLast && !isLive && <RunError message={last} sessionId={sessionId} />}
      {isLive && (
        <AgentAwaitingThought
          sessionId={sessionId}
          activity={isWriting ? resolveTailActivity(blocks.flat(), (id) => results.has(id)) : undefined}
          sign={blocks}
        />
      )}
      {!isLive && !isContinued && (
        <>
          <TurnArtifactsCard sessionId={sessionId} messageId={last.id} tabScopeKey={tabScopeKey} />
          <MessageFooter
            messages={[...earlier, ...messages]}
            blocks={[...earlier.map(blocksOf), ...blocks]}
            {...{ sessionId, tabScopeKey, isLast }}
          />
        </>
      )}
    </article>
  );
}

interface BrokenAnswerProps {
  message: ChatMessage;
  sessionId: string;
  tabScopeKey: string | null;
}

/** Stays readable until the answer that takes its place has its first words. */
function BrokenAnswer({ message, ...rest }: BrokenAnswerProps) {
  const { t } = useTranslation("chat");
  // Gives undefined as soon as one entry of the new answer shows something. If the new blocks hold
  // only a text of spaces, that entry is passive and the broken answer stays; once the text is
  // "Hi", it goes.
  const broken = useChatRuntimeStore(({ openMessagesBySessionId }) => {
    const open = openMessagesBySessionId[rest.sessionId]?.[message.id];
    return open?.blocks.some((entry) => !isPassive(entry)) ? undefined : open?.broken;
  });
  if (!broken) return null;
  return (
    <div>
      <p className="mb-2 text-sm text-muted">{t("stream.beginsAnew", "连接中断，回答将重新开始")}</p>
      <div className="opacity-50">
        <BlockTimeline messages={[message]} blocks={[broken]} results={NO_RESULTS} isLive={false} {...rest} />
      </div>
    </div>
  );
}

/**
 * The broken answer is drawn without any results. As it is also drawn with isLive false, steps
 * folded together in it count as stopped, not as under way.
 */
const NO_RESULTS = new Map();

interface AwaitedTurnProps {
  sessionId: string;
  /** Whether the agent's name stands above. */
  hasBegun: boolean;
}

/** Stands in the agent's place before its next sign of life. */
export function AwaitedTurn({ sessionId, hasBegun }: AwaitedTurnProps) {
  // There is no message yet, so the name and avatar are those of the selected agent.
  const speaker = useSpeaker();
  return (
    <div className="flex flex-col gap-2">
      {!hasBegun && !subagentOf(sessionId) && <TurnAgentBadge {...speaker} />}
      <AgentAwaitingThought sessionId={sessionId} activity="none" sign={null} />
    </div>
  );
}

/** The blocks of each message. The lists stay the same while nothing in them changes. */
function useBlocks(
  sessionId: string,
  messages: readonly ChatMessage[],
): readonly (readonly ContentBlockEntry[])[] {
  // The selector builds a new array each time it runs. useShallow compares the members and hands
  // back the former array if they are identical; without it, every change in the store would look
  // like a change of this turn.
  return useChatRuntimeStore(
    useShallow(({ openMessagesBySessionId }) => {
      const open = openMessagesBySessionId[sessionId];
      // The open version wins over the message's own blocks. For messages that are not open, the
      // list stays the same only as long as blocksOf returns the same array for the same message.
      return messages.map((message) => open?.[message.id]?.blocks ?? blocksOf(message));
    }),
  );
}

interface Speaker {
  name: string;
  avatar: string | undefined;
}

/**
 * Finds who speaks by the message's agent id. Without a message, without an id, or with an id that
 * the store doesn't know, the selected agent stands in.
 */
function useSpeaker(message?: ChatMessage): Speaker {
  const { t } = useTranslation("chat");
  const agent = useAgentStore(({ agents, selectedAgent }) =>
    message?.agent_id ? (agents[message.agent_id] ?? selectedAgent) : selectedAgent,
  );
  // The name written in the message comes before the agent's present name. An empty name counts as
  // missing, so the translated default is the last resort.
  const name = message?.agent_name || agent?.name || t("message.assistant", "AI 助手");
  return { name, avatar: agent?.avatar };
}

const TurnAgentBadge = ({ name, avatar }: Speaker) => (
  <div className="flex items-center gap-2">
    <AgentAvatar avatar={avatar} />
    <b className="font-semibold">{name}</b>
  </div>
);
