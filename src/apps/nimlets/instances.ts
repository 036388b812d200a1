import { queryOptions, useQuery } from "@tanstack/react-query";
import {
  EXTENSION,
  type InstalledNimlet,
  NIMLET,
  type NimletInstanceChange,
  type NewExtensionEvent,
} from "#protocol/api/nimlet.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { queryClient } from "#src/services/queryClient.ts";

const log = createLogger("Nimlets");
const KEY = "nimlets";

const instancesQuery = (spaceId: string | null) =>
  queryOptions({
    queryKey: [KEY, "instances", spaceId],
    enabled: spaceId !== null,
    queryFn: async () =>
      (await apiService.call(NIMLET.INSTANCES, { query: { space_id: spaceId! } })).instances,
  });

/** What the person has installed in a workspace. */
export const useNimletInstances = (spaceId: string | null) => useQuery(instancesQuery(spaceId));

/** Afterwards `findInstance` knows them, unless there is no connection. */
export const loadInstances = (spaceId: string): Promise<unknown> =>
  queryClient.ensureQueryData(instancesQuery(spaceId)).catch(() => undefined);

/** An installed Nimlet as this window knows it now. */
export const findInstance = (instanceId: string): InstalledNimlet | undefined =>
  queryClient
    .getQueriesData<InstalledNimlet[]>({ queryKey: [KEY, "instances"] })
    .flatMap(([, instances = []]) => instances)
    .find(({ id }) => id === instanceId);

/** What the organisation and the catalogs offer, and the person's own. */
export const useOfferedNimlets = (organizationId: string | undefined) =>
  useQuery({
    queryKey: [KEY, "offered", organizationId],
    enabled: organizationId !== undefined,
    queryFn: async () =>
      (await apiService.call(NIMLET.LIST, { query: { organization_id: organizationId! } })).nimlets,
  });

export const useNimlet = (nimletId: string) =>
  useQuery({
    queryKey: [KEY, "detail", nimletId],
    queryFn: () => apiService.call(NIMLET.DETAIL(nimletId)),
  });

export const useNimletEvents = (organizationId: string, instanceId: string) =>
  useQuery({
    queryKey: [KEY, "events", instanceId],
    queryFn: () =>
      apiService.call(EXTENSION.EVENT_LOGS, {
        query: { organization_id: organizationId, extension_id: instanceId, limit: 20 },
      }),
  });

/** Loads the Nimlets anew, also in the web pages in which their scripts work. */
export async function refreshNimlets(): Promise<void> {
  await norvane()
    ?.nimlets?.refresh?.()
    .catch((error) => log.warn("web pages keep the scripts that they have:", error));
  await queryClient.invalidateQueries({ queryKey: [KEY] });
}

export async function changeInstance(instanceId: string, change: NimletInstanceChange): Promise<void> {
  await apiService.call(NIMLET.UPDATE_INSTANCE(instanceId), { method: "PUT", body: change });
  await refreshNimlets();
}

/** Notes what a Nimlet did, for the person, who reads it. Nothing waits for this. */
export function noteEvent(event: NewExtensionEvent): void {
  apiService
    .call(EXTENSION.NOTE_EVENT, { body: { ...event, detail: event.detail.slice(0, 500) } })
    .then(() => queryClient.invalidateQueries({ queryKey: [KEY, "events", event.extension_id] }))
    .catch((error) => log.warn("an event isn't noted:", error));
}
