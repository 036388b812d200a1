import { useEffect } from "react";
import type { IMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";

const NONE: readonly IMMessage[] = [];

/** The pinned messages, those pinned last first. They load at first sight, and follow what changes from then on. */
export function usePinnedMessages(conversationId: string): readonly IMMessage[] {
  const pinned = useIMStore((state) => state.pinnedMessages[conversationId]);
  const isMissing = !pinned;
  useEffect(() => {
    if (!isMissing) return;
    // without an answer there is no bar; the next visit asks again
    useIMStore
      .getState()
      .loadPinnedMessages(conversationId)
      .catch(() => undefined);
  }, [conversationId, isMissing]);
  return pinned ?? NONE;
}
