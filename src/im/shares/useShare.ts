import { useEffect } from "react";
import { loadSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { type SessionShareEntry, useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";

/** A share as the window knows it; it is read when it isn't there, or older than what was heard of it. */
export function useShare(shareId: string, version = 0): SessionShareEntry | undefined {
  const entry = useSessionShareStore((state) => state.sessionShares[shareId]);
  const isBehind = !entry || (entry.detail?.version ?? 0) < version;
  useEffect(() => {
    if (isBehind) void loadSessionShare(shareId, version);
  }, [shareId, version, isBehind]);
  return entry;
}
