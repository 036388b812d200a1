import { useQuery } from "@tanstack/react-query";
import { IM } from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import type { IMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";

/** The thread around a message: read from the server anew whenever an answer more has come. */
export function useThread(message: IMMessage): { root: IMMessage; replies: readonly IMMessage[] } {
  const { conversation_id: conversationId, id } = message;
  const revision = useIMStore((state) => state.logs[conversationId]?.revision ?? 0);
  const { data } = useQuery({
    queryKey: ["im-thread", conversationId, id, revision],
    queryFn: () => apiService.call(IM.THREAD(conversationId, String(id))),
    placeholderData: (before) => before,
    gcTime: 0,
  });
  return data ?? { root: message, replies: [] };
}
