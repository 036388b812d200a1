import type { SpaceCheckpoint, SpaceCheckpointDetail } from "#protocol/api/checkpoint.ts";

/** Where a checkpoint was made. */
export interface CheckpointNavigationTarget {
  sessionId: string;
  messageId?: string;
}

export const isNavigableCheckpoint = ({ anchor_session_id: id }: SpaceCheckpoint): boolean =>
  Boolean(id?.trim());

/**
 * The message to which a kept state of files leads. Without it there may be more in the detail; nothing where no
 * conversation made the state.
 */
export function resolveCheckpointNavigationTarget(
  checkpoint: SpaceCheckpoint,
  detail?: SpaceCheckpointDetail,
): CheckpointNavigationTarget | null {
  const sessionId = firstOf(detail?.anchor_session_id, checkpoint.anchor_session_id);
  const { assistant_message_id: answer, user_message_id: question } = detail?.context ?? {};
  const messageId = firstOf(detail?.anchor_message_id, answer, question, checkpoint.anchor_message_id);
  return sessionId ? { sessionId, ...(messageId && { messageId }) } : null;
}

const firstOf = (...ids: (string | null | undefined)[]) => ids.map((id) => id?.trim()).find(Boolean);
