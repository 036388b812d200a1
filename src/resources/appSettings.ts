/*
 * Answers from one of two queries: the settings of a space or, where the space is null, the
 * organisation's list of apps. Their `enabled` conditions exclude each other, so at most one of
 * them runs.
 */
import { useQuery } from "@tanstack/react-query";
import { APP } from "#protocol/api/app.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";

/** Whether an app is used in this space; in a Drive those of the organisation are. */
export function useIsAppEnabled(spaceId: string | null): (appId: string) => boolean {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const { data: settings } = useQuery({
    queryKey: ["space-app-settings", spaceId],
    queryFn: () => apiService.call(WORKSPACE.READ_APP_SETTINGS(spaceId!)),
    enabled: spaceId !== null,
  });
  const { data: catalog } = useQuery({
    queryKey: ["organization-apps", organizationId],
    queryFn: () => apiService.call(APP.OF_ORGANIZATION(organizationId!)),
    enabled: spaceId === null && organizationId !== null,
  });
  // Until data has come, each app counts as enabled, as `!undefined` is true; so does an app that
  // the organisation's list doesn't name.
  return (appId) =>
    spaceId === null
      ? !catalog?.apps.some(({ id, installed }) => id === appId && !installed)
      : !settings?.disabled_apps.includes(appId);
}
