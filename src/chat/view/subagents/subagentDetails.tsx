/*
 * Finds the session that belongs to a subagent's run and embeds its messages, with a skeleton
 * while they load and a retry where that failed.
 */
import { EmbeddedMessages } from "../list/messageList.tsx";
import { SubagentError, SubagentSkeleton } from "./subagentStates.tsx";
import { useSubagentMessages } from "./useSubagentMessages.ts";

export interface SubagentDetailsProps {
  subagentRunId: string;
  /** In which it was started. */
  parentSessionId: string;
  tabScopeKey: string | null;
}

/** What a subagent does, below its line. */
export default function SubagentDetails({
  subagentRunId,
  parentSessionId,
  tabScopeKey,
}: SubagentDetailsProps) {
  const { sessionId, isLoading, error, reload } = useSubagentMessages(subagentRunId, parentSessionId);
  // The messages mount only when it is neither loading nor failed, and a mounted list goes away
  // while a reload counts as loading.
  if (isLoading) return <SubagentSkeleton />;
  if (error) return <SubagentError code={error} onRetry={reload} />;
  return <EmbeddedMessages sessionId={sessionId} tabScopeKey={tabScopeKey} />;
}
