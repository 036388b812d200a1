import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { RESOURCE_ALIASES, RESOURCE_CARD, RESOURCE_TYPES } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { parseResourcePointer } from "./resourcePointer.ts";

/** How the resource behind a link is called now. `known` is its name of the day when the link was made. */
export function useResourceName(address: string, known: string): string {
  const { type: named, id } = parseResourcePointer(address);
  const type = RESOURCE_ALIASES[named ?? ""] ?? named ?? "";
  // files of this computer and those of messages are called as their links say
  const hasName = type !== "file" && RESOURCE_TYPES.some((resource) => resource === type);
  const { data: name } = useQuery(
    {
      queryKey: ["resource-title", type, id],
      queryFn: async () =>
        (await apiService.call(RESOURCE_CARD, { query: { card_type: type, resource_id: id } })).name,
      enabled: hasName,
    },
    queryClient,
  );
  useEffect(() => {
    if (!hasName) return undefined;
    return onResourceEvent(type, ({ resource_id, title }) => {
      if (resource_id === id && title) queryClient.setQueryData(["resource-title", type, id], title);
    });
  }, [hasName, type, id]);
  return name || known;
}
