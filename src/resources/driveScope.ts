/*
 * Works out the scope key under which things open in Drive, and opens a resource there: it is
 * turned into a pointer, the main navigation changes to Drive, and the router opens the pointer
 * among that organisation's tabs.
 */
import type { ResourceType } from "#protocol/api/resource.ts";
import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { resourceRouter } from "#src/opening/resourceRouter.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { driveScopeKey } from "#src/shell/conversationScopes.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { toast } from "#src/ui/toast.tsx";

export { driveScopeKey };

export const DRIVE = "cloud-docs";
const PREFIX = `${DRIVE}:`;

export const isDriveScopeKey = (scopeKey: string) => scopeKey.startsWith(PREFIX);

/** Where things open while the person is in Drive. */
export function shownDriveKey(): string | undefined {
  const organizationId = accounts().organizationId();
  // Read once, without subscribing: a component that calls this isn't rendered again when the tab
  // changes.
  const isShown = useMainNavStore.getState().currentTab === DRIVE;
  return isShown && organizationId ? driveScopeKey(organizationId) : undefined;
}

/** Shows something in the person's Drive, from anywhere in the window. */
export async function openInDrive(
  organizationId: string,
  { type, id, title }: { type: ResourceType; id: string; title: string },
): Promise<void> {
  const pointer = parseResourcePointer(
    serializeSelfFormat({ type: contextRegistry.normalizeBackendType(type), id, meta: { title } }),
  );
  // Comes before the awaited opening, so Drive is in front even when the resource fails to open
  // and a toast tells why.
  useMainNavStore.getState().setCurrentTab(DRIVE);
  const answer = await resourceRouter.open(null, pointer, { tabScopeKey: driveScopeKey(organizationId) });
  if (answer.outcome === "error") toast.error(answer.errorMessage);
}
