/*
 * Creates a first workspace on this device for an organisation that has none. followLocalWorkspace
 * watches organisation, device and loaded lists and calls ensureLocalWorkspace, which decides from
 * the stores whether one is due and registers a bootstrap. createHome then refreshes the list,
 * prepares a folder, asks the server and selects the result. After each wait it checks that its
 * bootstrap still stands, because a reset removes it and so calls the run off. Organisations that
 * need no further look are remembered as settled until that reset.
 */
import { create } from "zustand";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { type ById, without } from "#src/services/byId.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { prepareDefaultFolder } from "./creation/defaultFolder.ts";
import { useSpaceListStore } from "./useSpaceListStore.ts";
import { type SpaceRecord, useSpaceStore } from "./useSpaceStore.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";
import { takeCensus, type WorkspaceCensus } from "./workspacesByDevice.ts";

const log = createLogger("LocalWorkspace");

/** Organisations that have their workspace here, or only workspaces of other devices. */
const settled = new Set<string>();
/** The creation under way in each organisation. One that no longer stands here has been called off. */
const useBootstraps = create<{ byOrganization: ById<object> }>()(() => ({ byOrganization: {} }));

const bootstrapOf = (organizationId: string) => useBootstraps.getState().byOrganization[organizationId];

/** The organisation gets its first workspace at this moment, without anybody's doing. */
export const useIsWorkspaceOnItsWay = (organizationId: string | undefined): boolean =>
  useBootstraps(({ byOrganization }) => organizationId !== undefined && organizationId in byOrganization);

/**
 * Gives an organisation a workspace on this device when it has none anywhere. With `force` also when other
 * devices have some. Never fails.
 */
export async function ensureLocalWorkspace(
  organizationId: string | null | undefined,
  { force = false } = {},
): Promise<void> {
  // Nothing waits between this check and the registration below, so two calls in a row cannot both
  // start a creation.
  if (!organizationId || bootstrapOf(organizationId)) return;
  if (settled.has(organizationId) && !force) return;
  // The organisation is not settled here, so followLocalWorkspace can try again once the device is
  // known.
  if (!useDeviceStore.getState().currentDevice) return;
  // After a failed load an empty list does not prove that there is no workspace.
  if (hasLoadError(organizationId))
    return log.warn(`skip auto-create for org=${organizationId}: space list still in error state`);

  const census = censusOf(organizationId);
  const { workspaceCount, allBoundToOthers } = census;
  // With three workspaces, all on other devices, a plain call settles the organisation and stops,
  // while one with force goes on. Any other census that is not due ends here without settling.
  if (!isDue(census, force)) {
    if (!allBoundToOthers) return;
    settled.add(organizationId);
    return log.info(
      `skip auto-create for org=${organizationId}: allBoundToOthers (workspaceCount=${workspaceCount}); use RemoteAgentBanner to force`,
    );
  }

  // A fresh object serves as the mark of this run. If a reset is followed by a new run, the
  // organisation has an entry again, but a different object, and the old run still sees that it is
  // no longer current.
  const bootstrap = {};
  useBootstraps.setState(({ byOrganization }) => ({
    byOrganization: { ...byOrganization, [organizationId]: bootstrap },
  }));
  const isCurrent = () => bootstrapOf(organizationId) === bootstrap;
  log.info(
    `no local workspace in org=${organizationId}, auto-create (workspaceCount=${workspaceCount}, allBoundToOthers=${allBoundToOthers})`,
  );
  try {
    await createHome(organizationId, force, isCurrent);
  } catch (error) {
    // Callers get no rejection. The organisation stays unsettled, so a later call can try again.
    log.warn("ensureLocalWorkspace failed:", (error as Error).message);
  } finally {
    // After a reset the entry may belong to a newer run, which must not lose it.
    if (isCurrent())
      useBootstraps.setState(({ byOrganization }) => ({
        byOrganization: without(byOrganization, organizationId),
      }));
  }
}

/** Wherever the user goes, there is a workspace to work in. Called once a window. */
export function followLocalWorkspace(): void {
  // Organisation, device and list may arrive in any order, so each of the three events checks
  // again. Until the list of the current organisation is loaded, nothing is started.
  const follow = () => {
    const organizationId = accounts().organizationId();
    const { loadedOrganizationIds } = useSpaceStore.getState();
    if (organizationId && loadedOrganizationIds.includes(organizationId))
      void ensureLocalWorkspace(organizationId);
  };
  onOrganizationChange(follow);
  // Only another id counts; other changes to the device record do not start a check.
  useDeviceStore.subscribe((state, before) => {
    if (state.currentDevice?.id !== before.currentDevice?.id) follow();
  });
  useSpaceStore.subscribe((state, before) => {
    if (state.loadedOrganizationIds !== before.loadedOrganizationIds) follow();
  });
}

async function createHome(organizationId: string, force: boolean, isCurrent: () => boolean): Promise<void> {
  const { loadSpaces } = useSpaceStore.getState();
  const callOff = (step: string) =>
    log.info(`skip ${step} for org=${organizationId}: bootstrap was invalidated`);

  // The stored list may be old, and another window may have made a workspace since. The decision
  // is therefore taken a second time on the fresh list.
  await loadSpaces(organizationId);
  if (!isCurrent()) return callOff("auto-create");
  if (hasLoadError(organizationId))
    return log.warn(`skip auto-create for org=${organizationId}: refresh before create still failed`);
  // Also reached when the fresh list shows only workspaces of other devices and force is off.
  if (!isDue(censusOf(organizationId), force)) {
    settled.add(organizationId);
    return log.info(`workspace already present after refresh for org=${organizationId}; skip create`);
  }

  // The name is stored with the workspace, so the translations must be there before it is read.
  await loadTexts(["space"]);
  if (!isCurrent()) return callOff("auto-create");
  const name = i18n.t("space:defaultWorkspaceName", "默认工作空间");
  const workingDir = await prepareFolder(organizationId, name);
  // prepareFolder has logged the reason. The organisation stays unsettled.
  if (!workingDir) return;
  if (!isCurrent()) return callOff("ensure-home");
  const home = await ensureHome(organizationId, name, workingDir);
  // The server has its workspace by now; a run called off here leaves it there, but neither
  // settles the organisation nor selects anything.
  if (!isCurrent()) return callOff("post-create commit");
  // Brings the new workspace into the list, where enter has to find it.
  await loadSpaces(organizationId);
  if (!isCurrent()) return callOff("bootstrap commit");

  // Set only after creation and reload have gone through, so a failure in an earlier step leaves
  // the way open for another attempt.
  settled.add(organizationId);
  log.info(`local home workspace ensured: id=${home.id} org=${organizationId}`);
  enter(home);
}

async function prepareFolder(organizationId: string, spaceName: string): Promise<string | undefined> {
  const folder = await prepareDefaultFolder(organizationId, spaceName);
  if (folder?.success && folder.path) return folder.path;
  log.warn(`ensureDefaultAgentDir failed for org=${organizationId}: ${folder?.error || "no path"}`);
  return undefined;
}

async function ensureHome(organizationId: string, name: string, workingDir: string): Promise<SpaceRecord> {
  const home = await WorkspaceApiService.ensureHome({
    organization_id: organizationId,
    name,
    device_id: useDeviceStore.getState().currentDevice?.id ?? "",
    working_dir: workingDir,
    working_dir_type: "mixed",
  });
  // The throw ends createHome before the reload and is logged by ensureLocalWorkspace.
  if (home.organization_id === organizationId) return home;
  throw new Error(
    `ensure-home returned workspace from another organization: expected=${organizationId} actual=${home.organization_id}`,
  );
}

/**
 * A selection that fails is only logged: the workspace exists and the organisation is already
 * settled.
 */
function enter({ id, organization_id }: SpaceRecord): void {
  // the user may have gone on to another organisation meanwhile
  if (accounts().organizationId() !== organization_id) return;
  try {
    if (useSpaceListStore.getState().selectSpaceBySpaceId(id)) return;
    log.warn("select new local workspace failed:", "not in the list");
  } catch (error) {
    log.warn("select new local workspace failed:", error);
  }
}

/**
 * Reads the stores anew on each call, so the same question gets the fresh answer after loadSpaces.
 */
function censusOf(organizationId: string): WorkspaceCensus {
  const { currentDevice, devices } = useDeviceStore.getState();
  return takeCensus(useSpaceStore.getState().spaces, organizationId, currentDevice, devices);
}

/**
 * Force widens the rule by one case only, workspaces that are all on other devices. It does not
 * add another one where this device has its own.
 */
const isDue = ({ needsCreate, allBoundToOthers }: WorkspaceCensus, force: boolean) =>
  needsCreate || (force && allBoundToOthers);

/**
 * The presence of the key counts, whatever its value.
 */
const hasLoadError = (organizationId: string) =>
  organizationId in useSpaceStore.getState().loadErrorByOrganizationId;

// Emptying the bootstraps also calls off running creations: each stops at its next isCurrent
// check.
registerResetAction("local-workspace", "reset", () => {
  settled.clear();
  useBootstraps.setState({ byOrganization: {} });
});
