/*
 * Reads an organisation's invitations, keeps them current when its members change, and cancels
 * single ones.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import { OrganizationInvitationApi } from "#src/accounts/invitationApi.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

/** The open invitations of an organisation, for those who may manage them. */
export function useInvitations(organizationId: string, mayManage: boolean) {
  const { data, error, refetch } = useQuery({
    queryKey: ["organization-invitations", organizationId],
    queryFn: () => OrganizationInvitationApi.listInvitations(organizationId),
    enabled: mayManage,
    staleTime: 0,
  });
  const [cancellingId, setCancellingId] = useState<string | null>(null);

  useEffect(() => {
    // A refetch would run even on a disabled query, so without the right nothing may listen.
    if (!mayManage) return;
    // What this returns is React's cleanup, which ends the listening.
    return getGateway().on(ORGANIZATION_EVENT.MEMBERS_CHANGED, () => void refetch());
  }, [mayManage, refetch]);

  // Cached data can outlive the right to manage, hence the second check.
  return {
    invitations: (mayManage && data) || [],
    error,
    refetch: () => void refetch(),
    cancellingId,
    async cancel(invitationId: string) {
      setCancellingId(invitationId);
      try {
        await OrganizationInvitationApi.cancelInvitation(organizationId, invitationId);
        // Awaited so that the button keeps loading until the list is read again. A failed read
        // ends up in error, not in the catch.
        await refetch();
      } catch (reason) {
        toast.error(failureText(reason, i18n.t("organization:members.errors.cancelInvitationFailed")));
      }
      setCancellingId(null);
    },
  };
}
