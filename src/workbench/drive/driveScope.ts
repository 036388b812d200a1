import { accounts } from "#src/services/accountsPort.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";

export const DRIVE = "cloud-docs";
const PREFIX = `${DRIVE}:`;

/** The tabs of a Drive. */
export const driveScopeKey = (organizationId: string) => `${PREFIX}${organizationId}`;

export const isDriveScopeKey = (scopeKey: string) => scopeKey.startsWith(PREFIX);

/** Where things open while the person is in Drive. */
export function shownDriveKey(): string | undefined {
  const organizationId = accounts().organizationId();
  const isShown = useMainNavStore.getState().currentTab === DRIVE;
  return isShown && organizationId ? driveScopeKey(organizationId) : undefined;
}
