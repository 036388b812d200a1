import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { chooseWorkFolder, findWorkingDirConflict } from "./chooseFolder.ts";
import { createSpace } from "./createSpace.ts";

/**
 * Lets the person choose one of their folders, and answers the workspace that works there, a new one if need be;
 * nothing when they don't choose. Fails with a sentence for the person.
 */
export async function openFolder(): Promise<string | null> {
  const organizationId = accounts().organizationId();
  const installationId = useDeviceStore.getState().currentDevice?.fingerprint;
  if (!organizationId || !installationId) return null;
  const folder = await chooseWorkFolder();
  if (!folder) return null;
  const known = findWorkingDirConflict(organizationId, folder.path);
  const name = fileNameOf(folder.path);
  return known?.id ?? (await createSpace({ organizationId, installationId, name, folder }));
}
