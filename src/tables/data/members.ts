/*
 * Builds the list of people a table can offer and a lookup from user id to display name. Both
 * entry points feed one merge, `membersFrom`, with the organization's members, the profile cache
 * and the identity snapshots. The hook subscribes to these sources and loads the snapshots; the
 * plain function reads what the stores and the query cache hold when it is called, and loads
 * nothing.
 */
import { useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import type { IdentityList, OrganizationMemberRecord } from "#protocol/api/organization.ts";
import { MemberApiService } from "#src/accounts/memberApi.ts";
import { useOrganizationStore, useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { type UserProfile, useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { queryClient } from "#src/services/queryClient.ts";

export interface TablePerson {
  id: string;
  name: string;
  email?: string;
  avatarUrl?: string;
}

interface TableMembers {
  people: readonly TablePerson[];
  userDisplayNameById: Readonly<Record<string, string>>;
}

/**
 * Shared by the hook and `memberNames`: with differing keys, the latter would not find the
 * snapshots the hook loaded.
 */
const identitiesOf = (organizationId: string | null) => ["organization-identities", organizationId];

/** Whom cells, filters and groups can name; names of those who have left stay readable. */
export function useTableMemberDisplayNames(): TableMembers {
  const organizationId = useSelectedOrganizationId();
  const members = useOrganizationStore((state) => state.members);
  const { profiles, authoritativeIds } = useUserProfileCache();
  const { data } = useQuery({
    queryKey: identitiesOf(organizationId),
    // The assertion holds because `enabled` stops the query from starting without an organization.
    queryFn: () => MemberApiService.getIdentitySnapshots(organizationId!),
    enabled: organizationId !== null,
  });
  return useMemo(
    () => membersFrom(members, { profiles, authoritativeIds }, data),
    [members, profiles, authoritativeIds, data],
  );
}

/** The same names for what isn't drawn, as the window knows them at that moment. */
export function memberNames(): TableMembers["userDisplayNameById"] {
  const { members, selectedOrganization } = useOrganizationStore.getState();
  // Undefined until the snapshots are loaded; names then come from members and profiles alone.
  const identities = queryClient.getQueryData<IdentityList>(identitiesOf(selectedOrganization?.id ?? null));
  return membersFrom(members, useUserProfileCache.getState(), identities).userDisplayNameById;
}

interface KnownProfiles {
  profiles: Readonly<Record<string, UserProfile>>;
  authoritativeIds: ReadonlySet<string>;
}

function membersFrom(
  members: readonly OrganizationMemberRecord[],
  { profiles, authoritativeIds }: KnownProfiles,
  known: IdentityList | undefined,
): TableMembers {
  const current = new Map<string, string>();
  for (const id of authoritativeIds) {
    const { nickname, username } = profiles[id] ?? {};
    // A name that is blank after trimming is not entered, so the member's own record decides.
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
  // Later entries win: snapshot, then member, then authoritative profile. For snapshot "Ann",
  // member "Anna" and profile "Anna B", the id reads "Anna B".
  const userDisplayNameById = Object.fromEntries([
    ...(known?.identities ?? []).map(({ user_id, display_name }) => [user_id, display_name]),
    ...people.map(({ id, name }) => [id, name]),
    ...current,
  ]) as Record<string, string>;
  return { people, userDisplayNameById };
}
