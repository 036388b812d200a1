/*
 * Draws a subagent's messages within those of its parent: the hook finds the session for the run
 * and its parent, and the embedded timeline shows that session.
 */
import { EmbeddedMessageTimeline } from "../list/messageList.tsx";
import { SubagentDetailErrorView, SubagentSkeleton } from "./subagentStates.tsx";
import { useSubagentDetailMessages } from "./useSubagentDetailMessages.ts";

export interface SubagentDetailPaneProps {
  subagentRunId: string;
  /** The session in which the subagent was started. */
  parentSessionId: string;
  tabScopeKey: string | null;
}

/** What a subagent does, below its line. */
export default function SubagentDetailPane({
  subagentRunId,
  parentSessionId,
  tabScopeKey,
}: SubagentDetailPaneProps) {
  const { sessionId, isLoading, error, reload } = useSubagentDetailMessages(subagentRunId, parentSessionId);
  // Loading is asked about first: while an error is set as well, the skeleton still shows.
  if (isLoading) return <SubagentSkeleton />;
  if (error) return <SubagentDetailErrorView code={error} onRetry={reload} />;
  return <EmbeddedMessageTimeline sessionId={sessionId} tabScopeKey={tabScopeKey} />;
}
