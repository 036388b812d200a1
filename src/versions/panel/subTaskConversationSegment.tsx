/*
 * Shows what a subtask did in a ConversationCard: the subtask gives the title and the session and
 * message to show, while the access props pass through from the caller untouched.
 */
import { labelled } from "#src/services/phrases.ts";
import { Split } from "lucide-react";
import type { VersionSubTask } from "#protocol/api/version.ts";
import { ConversationCard, type ConversationCardProps } from "./conversationSegment.tsx";

export interface SubTaskConversationSegmentProps extends Pick<
  ConversationCardProps,
  "chatApiBase" | "token" | "labels" | "onNavigateToChat"
> {
  subtask: VersionSubTask;
}

/** What an agent had another one do for a version. */
export function SubTaskConversationSegment({ subtask, labels, ...rest }: SubTaskConversationSegmentProps) {
  // A missing label and one of blanks alone both end up falsy here, so the title falls back to the
  // bare subTaskLabel.
  const label = subtask.label?.trim();
  return (
    <ConversationCard
      {...rest}
      labels={labels}
      icon={<Split size={16} />}
      title={label ? labelled(labels.subTaskLabel, label) : labels.subTaskLabel}
      toggleLabel={(isExpanded) => (isExpanded ? labels.subTaskCollapse : labels.subTaskExpand)}
      loadingLabel={labels.subTaskLoading}
      emptyLabel={labels.subTaskEmpty}
      sessionId={subtask.session_id}
      messageId={subtask.message_id}
      around={AROUND}
    />
  );
}

/**
 * Kept outside the component so that the card gets the same object on each render.
 */
const AROUND = { before: 2, after: 2 };
