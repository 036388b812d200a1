import { useState } from "react";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { keptDrafts } from "#src/services/keptDrafts.ts";

interface MessageEdit {
  text: string;
  /** What stood in the message when the person began to change it. */
  before: string;
}

/** Edits of messages by their ids. They outlast that the message scrolls out of sight, and a reload. */
export const messageEdits = keptDrafts<MessageEdit>("message-edit");

export interface GuestWords {
  shareId: string;
  /** The owner may have taken back the right to write meanwhile. */
  canBegin: boolean;
  isEditing: boolean;
  setEditing: (isEditing: boolean) => void;
}

/**
 * What this person can do with a message that they have written in a colleague's task; nothing for all other messages.
 */
export function useGuestWords({ id, metadata }: ChatMessage, sessionId: string): GuestWords | null {
  const access = useSharedSessionAccessStore(({ bySessionId }) => bySessionId[sessionId]);
  const shareId = access?.role === "grantee" ? access.shareId : "";
  const canBegin = useSessionShareStore(
    ({ sessionShares }) => sessionShares[shareId]?.detail?.can_chat === true,
  );
  const userId = useAuthStore(({ user }) => user?.id);
  const isOwn = shareId !== "" && userId !== undefined && metadata?.asker?.userId === userId;
  const [chosen, setEditing] = useState<boolean>();
  if (!isOwn) return null;
  return { shareId, canBegin, isEditing: chosen ?? messageEdits.read(id) !== null, setEditing };
}
