import { setCurrentSpaceOrganizationIdResolver, setSpaceClearer } from "#src/accounts/organizationStore.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useAgentStore } from "./useAgentStore.ts";
import { useAppPageStore } from "#src/shell/navigation.ts";
import { useAgentSettingsSheetStore } from "./useAgentSettingsSheetStore.ts";
import { useCreateSpaceDialogStore } from "./useCreateSpaceDialogStore.ts";
import { useProjectStore } from "./useProjectStore.ts";
import { useSpaceListStore } from "./useSpaceListStore.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

const log = createLogger("Space");
let isDone = false;

/** Ties the spaces to the organisations and to the end of an account, once a window. */
export function initAppShellStores(): void {
  if (isDone) return;
  isDone = true;
  setSpaceClearer(() => useSpaceStore.getState().clearSpaces());
  setCurrentSpaceOrganizationIdResolver(
    () => useSpaceStore.getState().selectedSpace?.organization_id ?? null,
  );
  registerResetAction("spaces", "reset", () => {
    useSpaceStore.getState().clearSpaces();
    useSpaceListStore.setState({ selectedSpaceId: null });
  });

  let followed: string | null = null;
  const follow = () => {
    const organizationId = accounts().organizationId();
    if (organizationId === followed) return;
    if (followed) leaveOrganization();
    followed = organizationId;
    void useSpaceListStore.getState().followOrganization(organizationId);
    if (organizationId)
      useAgentStore
        .getState()
        .selectDefaultAgent(organizationId)
        .catch((error) => log.warn("the agents could not be listed", error));
  };
  onOrganizationChange(follow);
  follow();
  // the first workspace may come late: without a network at the start, or when another window has just made it
  useSpaceStore.subscribe((state, before) => {
    const organizationId = accounts().organizationId();
    if (organizationId && state.spaces !== before.spaces)
      useSpaceListStore.getState().enterOrganization(organizationId);
  });
}

/**
 * Leaves an organisation. What stood open belonged to it. Tabs, drafts and conversations wait for the person to come
 * back.
 */
function leaveOrganization(): void {
  useCreateSpaceDialogStore.getState().close();
  useAgentSettingsSheetStore.getState().close();
  useAppPageStore.getState().closeAppPage();
  useProjectStore.setState(useProjectStore.getInitialState());
}
