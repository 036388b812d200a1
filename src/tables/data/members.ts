import { useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { MemberApiService } from "#src/accounts/memberApi.ts";
import { useOrganizationStore, useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";

export interface TablePerson {
  id: string;
  name: string;
  email?: string;
  avatarUrl?: string;
}

/** Whom cells, filters and groups can name; names of those who have left stay readable. */
export function useTableMembers(): {
  people: readonly TablePerson[];
  nameById: Readonly<Record<string, string>>;
} {
  const organizationId = useSelectedOrganizationId();
  const members = useOrganizationStore((state) => state.members);
  const { profiles, authoritativeIds } = useUserProfileCache();
  const { data } = useQuery({
    queryKey: ["organization-identities", organizationId],
    queryFn: () => MemberApiService.getIdentitySnapshots(organizationId!),
    enabled: organizationId !== null,
  });

  return useMemo(() => {
    const current = new Map<string, string>();
    for (const id of authoritativeIds) {
      const { nickname, username } = profiles[id] ?? {};
      const name = (nickname || username || "").trim();
      if (name) current.set(id, name);
    }
    const people = members.map(({ user_id: id, user }): TablePerson => {
      const name = current.get(id) ?? user.nickname ?? user.username ?? id;
      return {
        id,
        name,
        ...(user.email && { email: user.email }),
        ...(user.avatar && { avatarUrl: user.avatar }),
      };
    });
    const nameById = Object.fromEntries([
      ...(data?.identities ?? []).map(({ user_id, display_name }) => [user_id, display_name]),
      ...people.map(({ id, name }) => [id, name]),
      ...current,
    ]) as Record<string, string>;
    return { people, nameById };
  }, [members, profiles, authoritativeIds, data]);
}
