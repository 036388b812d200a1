import { useEffect, useState } from "react";
import { ORGANIZATION, type OrganizationServices } from "#protocol/api/organization.ts";
import { API_CONFIG, joinApiUrl } from "#src/services/apiConfig.ts";
import { authenticatedRequest, unwrapApiResponse } from "#src/services/authenticatedRequest.ts";
import { createLogger } from "#src/services/log.ts";

export interface ServiceSwitch {
  enabled: boolean;
  /** Why it is off, in the server's words; may be empty. */
  reason: string;
}

/** What isn't known to be on is off. */
const UNKNOWN: ServiceSwitch = { enabled: false, reason: "" };

const log = createLogger("OrganizationServices");

/** Whether an organisation has a service switched on, such as "daemon_control" for work on other devices. */
export function useOrganizationServiceSwitch(
  serviceKey: string,
  organizationId: string | null | undefined,
): ServiceSwitch {
  const [known, setKnown] = useState({ organizationId, serviceKey, state: UNKNOWN });
  useEffect(() => {
    if (!organizationId) return;
    let isCurrent = true;
    void readServiceSwitch(serviceKey, organizationId).then((state) => {
      if (isCurrent) setKnown({ organizationId, serviceKey, state });
    });
    return () => {
      isCurrent = false;
    };
  }, [serviceKey, organizationId]);
  const isAsked = known.organizationId === organizationId && known.serviceKey === serviceKey;
  return isAsked ? known.state : UNKNOWN;
}

async function readServiceSwitch(serviceKey: string, organizationId: string): Promise<ServiceSwitch> {
  try {
    const url = joinApiUrl(API_CONFIG.baseURL, ORGANIZATION.SERVICES(organizationId));
    const answer = await authenticatedRequest({ url, method: "GET" });
    const data = unwrapApiResponse<OrganizationServices | null>(answer, "Failed to load the services");
    const service = data?.services?.[serviceKey];
    return service ? { enabled: service.enabled === true, reason: service.reason ?? "" } : UNKNOWN;
  } catch (error) {
    log.warn("the service status could not be read:", (error as Error).message);
    return UNKNOWN;
  }
}
