import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  SESSION_CONTINUATION,
  SESSION_SHARE,
  type SessionShareDetail,
  type SessionShareQuery,
} from "#protocol/api/sessionShare.ts";
import { setSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { toast } from "#src/ui/toast.tsx";

const SHARES = "session-shares";
const CONTINUATIONS = "session-continuations";

/** Shares of one task, or with cards in one conversation, as they are now. */
export function useSessionShares(query: SessionShareQuery, { isWanted = true } = {}) {
  useReadAgain(SHARES, "session.collaboration.changed");
  return useQuery({
    queryKey: [SHARES, query],
    queryFn: async () => (await apiService.call(SESSION_SHARE.LIST, { query })).shares,
    enabled: isWanted,
    retry: false,
  });
}

/** Colleagues to whom this task was handed over. */
export function useSessionContinuations(sessionId: string, { isWanted = true } = {}) {
  useReadAgain(CONTINUATIONS, "session.continuation.changed");
  return useQuery({
    queryKey: [CONTINUATIONS, sessionId],
    queryFn: async () => {
      const query = { session_id: sessionId };
      return (await apiService.call(SESSION_CONTINUATION.LIST, { query })).continuations;
    },
    enabled: isWanted,
    retry: false,
  });
}

function useReadAgain(
  key: string,
  event: "session.collaboration.changed" | "session.continuation.changed",
): void {
  const client = useQueryClient();
  useEffect(
    () => getGateway().on(event, () => void client.invalidateQueries({ queryKey: [key] })),
    [client, event, key],
  );
}

/** Ends shares and brings them back; what fails is told in words. */
export function useChangeShare() {
  const { t } = useTranslation("kivchat");
  const client = useQueryClient();
  const [busyId, setBusyId] = useState<string | null>(null);
  const change = async (
    shareId: string,
    work: () => Promise<SessionShareDetail>,
    { done, failed }: { done: string; failed: string },
  ): Promise<boolean> => {
    setBusyId(shareId);
    try {
      setSessionShare(await work());
      await client.invalidateQueries({ queryKey: [SHARES] });
      toast.success(done);
      return true;
    } catch (error) {
      toast.error(failureText(error, failed));
      return false;
    } finally {
      setBusyId(null);
    }
  };
  return {
    busyId,
    revoke: ({ id }: SessionShareDetail) =>
      change(id, () => apiService.call(SESSION_SHARE.END(id), { method: "DELETE" }), {
        done: t("sessionShareRevoked", "已停止共享"),
        failed: t("sessionShareRevokeFailed", "停止共享失败，请稍后重试"),
      }),
    resume: ({ id }: SessionShareDetail) =>
      change(
        id,
        () => apiService.call(SESSION_SHARE.UPDATE(id), { method: "PATCH", body: { status: "active" } }),
        {
          done: t("sessionShareResumed", "已重新共享"),
          failed: t("sessionShareResumeFailed", "重新共享失败，请稍后重试"),
        },
      ),
  };
}
