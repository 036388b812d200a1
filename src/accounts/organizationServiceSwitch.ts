import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { ORGANIZATION, type OrganizationServices } from "#protocol/api/organization.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { queryClient } from "#src/services/queryClient.ts";

export interface ServiceSwitch {
  enabled: boolean;
  /** Why the service is off, in the server's words; may be empty. */
  reason: string;
}

type OrganizationId = string | null | undefined;

const KEY = "organization-services";

/** What isn't known to be on is off. */
const UNKNOWN: ServiceSwitch = { enabled: false, reason: "" };

const log = createLogger("OrganizationServices");

/** Whether an organisation has a service switched on, such as "daemon_control" for work on other devices. */
export function useOrganizationServiceSwitch(
  serviceKey: string,
  organizationId: OrganizationId,
): ServiceSwitch {
  const { data, isPlaceholderData } = useServices(organizationId);
  const service = isPlaceholderData ? undefined : data?.[serviceKey];
  return service ? { enabled: service.enabled === true, reason: service.reason ?? "" } : UNKNOWN;
}

/**
 * The same for entries in a list, which must not blink while an organisation is entered: it stays as it was in the
 * last one until the new one has answered. Nothing while none has.
 */
export function useOfferedServices(
  organizationId: OrganizationId,
): (serviceKey: string) => boolean | undefined {
  const { data, isError } = useServices(organizationId);
  return (serviceKey) => {
    if (data) return data[serviceKey]?.enabled === true;
    return isError ? false : undefined;
  };
}

/** Whether the service is on at this moment, as far as it is known. */
export const isServiceOn = (organizationId: OrganizationId, serviceKey: string): boolean =>
  queryClient.getQueryData<Services>(keyOf(organizationId))?.[serviceKey]?.enabled === true;

/** Each organisation's answer is kept, and asked for again in the background. */
function useServices(organizationId: OrganizationId) {
  return useQuery(
    {
      queryKey: keyOf(organizationId),
      queryFn: () => readServices(organizationId!),
      enabled: Boolean(organizationId),
      placeholderData: organizationId ? keepPreviousData : undefined,
    },
    queryClient,
  );
}

const keyOf = (organizationId: OrganizationId) => [KEY, organizationId];

type Services = OrganizationServices["services"];

async function readServices(organizationId: string): Promise<Services> {
  try {
    return (await apiService.call(ORGANIZATION.SERVICES(organizationId))).services;
  } catch (error) {
    log.warn("the service status could not be read:", (error as Error).message);
    throw error;
  }
}
