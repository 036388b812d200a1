import { useCallback, useEffect, useState } from "react";
import { subagentSessionId } from "#protocol/agent/subagents.ts";
import { messageOf } from "#src/bridge/values.ts";
import { useBelongsElsewhere } from "#src/chat/runtime/elsewhere.ts";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import {
  isSubagentAtWork,
  loadSubagentSession,
  noteConversation,
  SubagentFailure,
} from "#src/chat/runtime/subagents.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";

const FAR_READ_MS = 3_000;

/** Loads what a subagent has said and done, and follows it while it works. */
export function useSubagentDetailMessages(subagentRunId: string, parentSessionId: string) {
  const sessionId = subagentSessionId(subagentRunId);
  const hasMessages = useChatStore((state) => (state.messagesBySessionId[sessionId]?.length ?? 0) > 0);
  const [state, setState] = useState<{ isLoading: boolean; error?: string }>({ isLoading: true });

  const load = useCallback(async () => {
    setState({ isLoading: true });
    const error = await loadSubagentSession(subagentRunId).then(
      () => undefined,
      (failure) =>
        failure instanceof SubagentFailure ? failure.message : `ipc_failed:${messageOf(failure)}`,
    );
    setState({ isLoading: false, ...(error && { error }) });
  }, [subagentRunId]);

  useEffect(() => {
    noteConversation(subagentRunId, parentSessionId);
    const detach = attachMainStream(sessionId);
    const first = setTimeout(load);
    return () => {
      clearTimeout(first);
      detach();
    };
  }, [load, sessionId, subagentRunId, parentSessionId]);

  // this computer's engine tells nothing of one on another device
  const isElsewhere = useBelongsElsewhere(parentSessionId);
  const isFar = useChatRuntimeStore(() => isElsewhere && isSubagentAtWork(subagentRunId));
  useEffect(() => {
    if (!isFar) return undefined;
    const read = () => void loadSubagentSession(subagentRunId).catch(() => undefined);
    const timer = setInterval(read, FAR_READ_MS);
    return () => {
      clearInterval(timer);
      read();
    };
  }, [isFar, subagentRunId]);

  return {
    sessionId,
    reload: load,
    isLoading: state.isLoading && !hasMessages,
    error: hasMessages ? undefined : state.error,
  };
}
