import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";

/** The workspace whose folder is searched for skills, too: the one that the person works in, else the first. */
export function useSkillLibraryContextSpaceId(): string | null {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  return useSpaceStore(({ selectedSpace, spaces }) => {
    if (!organizationId) return null;
    if (selectedSpace?.organization_id === organizationId) return selectedSpace.id;
    return workspacesOf(spaces, organizationId)[0]?.id ?? null;
  });
}
