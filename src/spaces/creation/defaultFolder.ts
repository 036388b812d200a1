import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";

/** The folder that the host keeps on this device for a space of the organisation; made when it is missing. */
export async function prepareDefaultFolder(organizationId: string, spaceName: string) {
  const { selectedOrganization, organizations } = useOrganizationStore.getState();
  const organization = [...organizations, selectedOrganization].find((known) => known?.id === organizationId);
  return norvane()?.fileSystem?.ensureDefaultAgentDir?.({
    organizationName: organization?.name ?? "",
    spaceName,
    organizationId,
  });
}
