import { useQuery } from "@tanstack/react-query";
import { OrganizationInvitationApi } from "../invitationApi.ts";

/** What a link offers. Always as it is now: links end, and the user may have joined by another way. */
export function useInvitationInfo(token: string | null) {
  return useQuery({
    queryKey: ["invitation-link", token],
    queryFn: () => OrganizationInvitationApi.getInvitationInfo(token ?? ""),
    enabled: token !== null,
    staleTime: 0,
    gcTime: 0,
    retry: false,
    refetchOnWindowFocus: false,
  });
}
