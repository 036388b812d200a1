import { useQuery } from "@tanstack/react-query";
import {
  EXTERNAL_CONTACT,
  type ExternalContactRecord,
  type ExternalInvitationRecord,
} from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";

export interface ExternalContacts {
  contacts: readonly ExternalContactRecord[];
  invitations: readonly ExternalInvitationRecord[];
}

const KEY = "external-contacts";

/** People of other organisations whom the person knows under this one, and invitations to know each other. */
export function useExternalContacts(organizationId: string) {
  return useQuery(queryOf(organizationId), queryClient);
}

/** What the server says now. */
export const readExternalContacts = (organizationId: string): Promise<ExternalContacts> =>
  queryClient.fetchQuery({ ...queryOf(organizationId), staleTime: 0 });

/** Reads the external contacts again for whoever shows them. */
export const reloadExternalContacts = () => queryClient.invalidateQueries({ queryKey: [KEY] });

const queryOf = (organizationId: string) => ({
  queryKey: [KEY, organizationId],
  queryFn: (): Promise<ExternalContacts> =>
    apiService.call(EXTERNAL_CONTACT.LIST, { query: { organization_id: organizationId } }),
  enabled: Boolean(organizationId),
  staleTime: 60_000,
});
