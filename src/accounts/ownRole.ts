import { useAuthStore } from "./authStore.ts";
import { ROLE_LEVELS, useOrganizationStore } from "./organizationStore.ts";

/** What the signed-in person may do where the window works; the owner of an organisation may have no stored role. */
function useOwnRole() {
  const userId = useAuthStore((state) => state.user?.id);
  return useOrganizationStore(
    ({ currentUserRole, selectedOrganization }) =>
      currentUserRole ?? (userId && selectedOrganization?.owner_id === userId ? ("owner" as const) : null),
  );
}

export function useHasRole(atLeast: keyof typeof ROLE_LEVELS): boolean {
  const role = useOwnRole();
  return role !== null && ROLE_LEVELS[role] >= ROLE_LEVELS[atLeast];
}
