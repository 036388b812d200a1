import { queryOptions } from "@tanstack/react-query";
import { CHAT } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";

/** The ways back of a conversation, newest first; read anew whenever it says that one has changed. */
export const readRewinds = (sessionId: string, changedAt: string | undefined) =>
  queryOptions({
    queryKey: ["rewinds", sessionId, changedAt],
    queryFn: async () => (await apiService.call(CHAT.REWINDS(sessionId))).rewinds,
  });
