import { useQuery } from "@tanstack/react-query";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { apiService } from "#src/services/api.ts";

/** Whether an app is used in this space; in a Drive all of them are. */
export function useIsAppEnabled(spaceId: string | null): (appId: string) => boolean {
  const { data } = useQuery({
    queryKey: ["space-app-settings", spaceId],
    queryFn: () => apiService.call(WORKSPACE.READ_APP_SETTINGS(spaceId!)),
    enabled: spaceId !== null,
  });
  return (appId) => !data?.disabled_apps.includes(appId);
}
