/*
 * Registers Drive with the shell and describes where the person is in it, so that history can
 * record and restore it. A place is an organisation with either an active tab or an open folder.
 * The shell reads it with current, hears of changes through subscribe, and checks it with isThere
 * before goTo writes it back to the two stores.
 */
import { Cloud } from "lucide-react";
import { isRecord, text } from "#src/bridge/values.ts";
import { openLibraryFolder, useOpenFolderStore } from "#src/resources/place.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { registerDomain } from "#src/shell/domains.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { DRIVE, driveScopeKey, isDriveScopeKey } from "#src/resources/driveScope.ts";
import { registerSharedNotices } from "./sharedNotices.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerSharedNotices();
  registerDomain({
    id: DRIVE,
    order: 30,
    icon: Cloud,
    label: "sidebar:rail.domains.cloud-docs",
    Page: preloadable(() => import("./drivePage.tsx")),
    holdsScope: isDriveScopeKey,
    place: {
      current: () => {
        const organizationId = accounts().organizationId() ?? "";
        const { activeKey } = tabScope(driveScopeKey(organizationId));
        const folderId = useOpenFolderStore.getState().folderIds[organizationId] ?? null;
        // A folder counts only while the library shows: with tab "a" open over folder "f", the
        // place is tab "a" and a null folder.
        return { organizationId, activeKey, folderId: activeKey ? null : folderId };
      },
      subscribe(listener) {
        const ends = [
          useOpenFolderStore.subscribe(listener),
          onOrganizationChange(listener),
          useSpaceContextTabsStore.subscribe((state, before) => {
            // The key is worked out at each change, as the organisation may have changed since
            // subscribing. Changes that leave its active tab alone are not passed on.
            const key = driveScopeKey(accounts().organizationId() ?? "");
            if (state.scopes[key]?.activeKey !== before.scopes[key]?.activeKey) listener();
          }),
        ];
        return () => ends.forEach((end) => end());
      },
      isThere(place) {
        const { organizationId, activeKey } = readPlace(place);
        if (organizationId !== accounts().organizationId()) return false;
        // The library can be returned to at any time within its organisation, a tab only while it
        // is still open.
        return !activeKey || tabScope(driveScopeKey(organizationId)).order.includes(activeKey);
      },
      goTo(place) {
        const { organizationId = "", activeKey = null, folderId = null } = readPlace(place);
        useSpaceContextTabsStore.getState().setActiveKey(driveScopeKey(organizationId), activeKey);
        if (!activeKey) openLibraryFolder(organizationId, folderId);
      },
    },
  });
}

/**
 * Places arrive untyped, so anything that is not a record reads as one with no fields.
 */
function readPlace(place: unknown) {
  const record = isRecord(place) ? place : {};
  return {
    organizationId: text(record["organizationId"]),
    activeKey: text(record["activeKey"]),
    folderId: text(record["folderId"]),
  };
}
