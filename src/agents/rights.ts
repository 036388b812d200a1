import { useAuthStore } from "#src/accounts/authStore.ts";
import { ROLE_LEVELS, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";

/** What the signed-in person may do where the window works; the owner of an organisation may have no stored role. */
export function useOwnRole() {
  const userId = useAuthStore((state) => state.user?.id);
  return useOrganizationStore(
    ({ currentUserRole, selectedOrganization }) =>
      currentUserRole ?? (userId && selectedOrganization?.owner_id === userId ? ("owner" as const) : null),
  );
}

export function useHasEditorRole(): boolean {
  const role = useOwnRole();
  return role !== null && ROLE_LEVELS[role] >= ROLE_LEVELS.editor;
}

export const useMayCreateAgents = useHasEditorRole;

/** What holds for everybody who works with an agent, its maker, admins and owners change. */
export function useMayChangeAgent({ user_id }: Pick<Agent, "user_id">): boolean {
  const userId = useAuthStore((state) => state.user?.id);
  const role = useOwnRole();
  return (
    (user_id !== null && user_id === userId) || (role !== null && ROLE_LEVELS[role] >= ROLE_LEVELS.admin)
  );
}
