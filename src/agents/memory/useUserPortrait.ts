import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { MEMORY, type Portrait } from "#protocol/api/memory.ts";
import { apiService } from "#src/services/api.ts";
import { singleFlight } from "#src/services/flow.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { memoryKeys, type MemoryScope } from "./memoryQueries.ts";

/** How long a new portrait usually takes. After that the person sees the old one again, and reads on. */
const USUAL_MS = 2 * 60_000;

const UserPortraitApi = {
  getMyPortrait: ({ agentId }: MemoryScope): Promise<Portrait> => apiService.call(MEMORY.PORTRAIT(agentId)),
  submitHint: ({ agentId }: MemoryScope, text: string) =>
    apiService.call(MEMORY.HINT(agentId), { body: { text } }),
  triggerDistill: ({ agentId }: MemoryScope) => apiService.call(MEMORY.DISTILL(agentId), { method: "POST" }),
};

/** Portraits that are being written: two presses are one wish. */
const distillations = singleFlight<Awaited<ReturnType<typeof UserPortraitApi.triggerDistill>>>();

/** What an agent thinks of who its person is. The server says when a new one is there. */
export function useUserPortrait({ organizationId, agentId }: MemoryScope) {
  const scope = { organizationId, agentId };
  const queryKey = [...memoryKeys.agent(scope), "portrait"];
  const {
    data: portrait,
    error,
    isFetching,
    refetch,
  } = useQuery({
    queryKey,
    queryFn: () => UserPortraitApi.getMyPortrait(scope),
    staleTime: 0,
  });
  const isPending = portrait?.last_distill_status === "pending";
  const isLate = useIsLate(isPending);
  const keep = <Answer extends Portrait>(answer: Answer): Answer => {
    queryClient.setQueryData(queryKey, answer);
    return answer;
  };
  return {
    portrait,
    isLoading: isFetching,
    loadError: error,
    isDistilling: isPending && !isLate,
    isStillDistilling: isPending && isLate,
    refresh: () => void refetch(),
    /** Sends a hint for the portrait. This and the next fail like their requests. */
    submitHint: async (text: string) => keep(await UserPortraitApi.submitHint(scope, text)),
    triggerDistill: async () =>
      keep(await distillations.run(agentId, () => UserPortraitApi.triggerDistill(scope))),
  };
}

function useIsLate(isPending: boolean): boolean {
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    if (!isPending) return;
    const timer = setTimeout(() => setIsLate(true), USUAL_MS);
    return () => {
      clearTimeout(timer);
      setIsLate(false);
    };
  }, [isPending]);
  return isLate;
}
