import { ORGANIZATION } from "#protocol/api/organization.ts";
import { RESOURCE_TRASH, type ResourceType } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";

/** What can be done with something in the trash, each named by its resource's own id. */
export interface TrashActions {
  restore: (id: string) => Promise<unknown>;
  permanentDelete: (id: string) => Promise<unknown>;
}

/** What can be done with a thing in the trash. Each kind has its own; nothing for one that this window doesn't know. */
export function resolveTrashActions(type: string, organizationId: string): TrashActions | undefined {
  const endpoints = endpointsOf(type as ResourceType, organizationId);
  return (
    endpoints && {
      restore: (id) => apiService.call(endpoints.RESTORE(id), { method: "POST" }),
      permanentDelete: (id) => apiService.call(endpoints.PERMANENT(id), { method: "DELETE" }),
    }
  );
}

function endpointsOf(type: ResourceType, organizationId: string) {
  if (type !== "file") return Object.hasOwn(RESOURCE_TRASH, type) ? RESOURCE_TRASH[type] : undefined;
  return {
    RESTORE: (id: string) => ORGANIZATION.FILE_RESTORE(organizationId, id),
    PERMANENT: (id: string) => ORGANIZATION.FILE_PERMANENT(organizationId, id),
  };
}

/** After how many days the server deletes something in the trash for good. */
const TRASH_RETENTION_DAYS = 30;
const DAY_MS = 86_400_000;

/** Whole days; all of them where nobody knows since when it lies there. */
export function trashDaysRemaining(trashedAt: string | undefined, now = Date.now()): number {
  const age = now - Date.parse(trashedAt ?? "");
  if (Number.isNaN(age)) return TRASH_RETENTION_DAYS;
  return Math.min(TRASH_RETENTION_DAYS, Math.max(0, TRASH_RETENTION_DAYS - Math.floor(age / DAY_MS)));
}
