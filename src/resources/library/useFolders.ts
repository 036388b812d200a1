import { useQuery } from "@tanstack/react-query";
import { COLLECTION, type ResourceCollection } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { libraryKey, type LibraryPlace } from "../place.ts";

const NONE: ResourceCollection[] = [];

/** The folders of a library, each with those in it. */
export function useFolders(place: Omit<LibraryPlace, "tabScopeKey">) {
  const { organizationId, spaceId } = place;
  const { data, isFetched, refetch } = useQuery({
    queryKey: ["library-folders", libraryKey(place)],
    queryFn: async () => {
      const query = spaceId ? { space_id: spaceId } : { organization_id: organizationId };
      return (await apiService.call(COLLECTION.LIST, { query })).collections;
    },
    // its own events say when something has changed, as long as somebody listens
    staleTime: Infinity,
    refetchOnMount: "always",
  });
  return { folders: data ?? NONE, isRead: isFetched, readAgain: () => void refetch() };
}
