import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { RESOURCE_SHARING, type ResourceType, type ShareLink } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { type LinkChoice, linkSettings } from "./linkSettings.ts";

const DAY_MS = 86_400_000;

/** The one link of a resource. What the changes throw, their caller says. */
export function useShareSettings(type: ResourceType, id: string) {
  const queryClient = useQueryClient();
  const queryKey = ["shareLink", type, id];
  const {
    data: share,
    error,
    refetch,
  } = useQuery<ShareLink | null>({
    queryKey,
    async queryFn() {
      const answer = await apiService.call(RESOURCE_SHARING.LINK(type, id));
      // one that has run out opens nothing
      return answer.enabled ? answer.share : null;
    },
    gcTime: 0,
  });
  const [busy, setBusy] = useState(false);
  useEffect(
    () =>
      onResourceEvent(type, ({ type: change, resource_id }) => {
        if (resource_id === id && change === "resource_access_changed") void refetch();
      }),
    [type, id, refetch],
  );

  const endsAt = share?.expires_at;
  useEffect(() => {
    const left = endsAt ? Date.parse(endsAt) - Date.now() : Infinity;
    // from then on it opens nothing, and nobody keeps the dialog open for longer than a day
    if (left > DAY_MS) return undefined;
    const timer = setTimeout(() => void refetch(), Math.max(left, 0) + 1_000);
    return () => clearTimeout(timer);
  }, [endsAt, refetch]);

  const during = async (change: Promise<ShareLink | null>) => {
    setBusy(true);
    try {
      const changed = await change;
      // an answer that is still on its way may be older
      await queryClient.cancelQueries({ queryKey });
      queryClient.setQueryData(queryKey, changed);
    } finally {
      setBusy(false);
    }
  };
  return {
    /** The link; null where there is none, nothing until that is known. */
    share,
    error,
    busy,
    fetchShare: () => void refetch(),
    /** Makes the link or changes it. */
    enableShare(choice: LinkChoice): Promise<void> {
      const body = linkSettings(type, share ?? null, choice, Date.now());
      return during(apiService.call(RESOURCE_SHARING.SET_LINK(type, id), { body }).then((it) => it.share));
    },
    disableShare: (): Promise<void> =>
      during(apiService.call(RESOURCE_SHARING.REMOVE_LINK(type, id), { method: "DELETE" }).then(() => null)),
    /** The same link at another address. */
    refreshLink: (): Promise<void> =>
      during(
        apiService.call(RESOURCE_SHARING.REFRESH_LINK(type, id), { method: "POST" }).then((it) => it.share),
      ),
  };
}
