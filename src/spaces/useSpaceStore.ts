import { create } from "zustand";
import type { ProjectRecord } from "#protocol/api/project.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { isLocalControlDevice } from "#src/accounts/localDevice.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { type ById, without } from "#src/services/byId.ts";
import { latestOnly, singleFlight } from "#src/services/flow.ts";
import { hostSpace } from "#src/services/hostSpace.ts";
import { pushHostTurnState } from "#src/services/hostTurnPush.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { closeSpace } from "#src/shell/spaceDeletion.ts";
import { keepSpaces, keptSpaces } from "./lists/keptSpaces.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";

export type SpaceRecord = WorkspaceRecord;

interface SpaceState {
  /** Every loaded space of every loaded organisation. */
  spaces: readonly SpaceRecord[];
  selectedSpace: SpaceRecord | null;
  error: string | null;
  loadErrorByOrganizationId: ById<string>;
  loadedOrganizationIds: readonly string[];
  /** Loads the workspaces. Never fails: a failure stands in `loadErrorByOrganizationId` and is tried again. */
  loadSpaces(organizationId: string): Promise<void>;
  refreshSpace(spaceId: string): Promise<void>;
  selectSpace(space: SpaceRecord | null): void;
  clearSpaces(): void;
}

const RETRY_DELAYS_MS = [2_000, 4_000, 8_000];

const EMPTY = {
  spaces: [],
  selectedSpace: null,
  error: null,
  loadErrorByOrganizationId: {},
  loadedOrganizationIds: [],
};

const log = createLogger("Space");
const loads = singleFlight<void>();
const retries = new Map<string, { attempt: number; timer: ReturnType<typeof setTimeout> }>();
/** What was asked before the spaces were cleared is not wanted any more. */
const clearings = latestOnly();
/** The spaces that the signed-in user can reach, and the one the workbench is in. */
export const useSpaceStore = create<SpaceState>()((set, get) => ({
  ...EMPTY,
  loadSpaces: (organizationId) => loads.run(organizationId, () => load(organizationId)),

  async refreshSpace(spaceId) {
    const organizationId = get().spaces.find(({ id }) => id === spaceId)?.organization_id;
    if (organizationId) return get().loadSpaces(organizationId);
    const isSameAccount = clearings.watch();
    try {
      const fresh = (await WorkspaceApiService.list()).find(({ id }) => id === spaceId);
      if (!fresh) throw new Error("Workspace not found");
      if (isSameAccount())
        set({ spaces: get().spaces.map((space) => (space.id === spaceId ? fresh : space)) });
    } catch (error) {
      log.error("Failed to refresh Space:", error);
      if (isSameAccount()) set({ error: messageOf(error, "Failed to refresh space") });
    }
  },

  selectSpace(space) {
    set({ selectedSpace: space });
    tellHost(space);
    if (space) pushHostTurnState({ workspace: { id: space.id } });
  },

  clearSpaces() {
    clearings.cancel();
    loads.forget();
    for (const { timer } of retries.values()) clearTimeout(timer);
    retries.clear();
    for (const timer of listChanges.values()) clearTimeout(timer);
    listChanges.clear();
    set(EMPTY);
  },
}));

function tellHost(space: SpaceRecord | null): void {
  const workplace = space?.type === "team_space" ? findWorkplace(space.id) : space;
  hostSpace.tell({
    spaceId: space?.id ?? null,
    organizationId: space?.organization_id ?? accounts().organizationId(),
    workingDir: (workplace && isPlaceKnown(workplace) && workingDirHere(workplace)) || null,
  });
}

/**
 * Whether it is known where a workspace lies. Before this device knows which it is, the host would ask the person about
 * a folder that lies elsewhere.
 */
const isPlaceKnown = ({ device_id }: SpaceRecord) =>
  !device_id || useDeviceStore.getState().currentDevice !== null;

useDeviceStore.subscribe(({ currentDevice }, before) => {
  const { selectedSpace } = useSpaceStore.getState();
  if (selectedSpace && currentDevice?.id !== before.currentDevice?.id) tellHost(selectedSpace);
});

/** The folder in which agents and people work in a space; nothing where it lies on another device. */
export function resolveSpaceWorkingDir(spaceId: string | null | undefined): string | undefined {
  const workplace = findWorkplace(spaceId);
  return workplace && workingDirHere(workplace);
}

const findWorkplace = (spaceId: string | null | undefined) =>
  workplaceOf(useSpaceStore.getState().spaces, spaceId);

/** Where agents work for a space: in it, or for a project in the workspace that the person has for it. */
export function workplaceOf(
  spaces: readonly SpaceRecord[],
  spaceId: string | null | undefined,
): SpaceRecord | undefined {
  const space = spaces.find(({ id }) => id === spaceId);
  return space?.type === "team_space" ? spaces.find(({ project_id }) => project_id === space.id) : space;
}

/**
 * The workspace's folder, if it is on this device: another one's may have its like here, which the person never meant.
 */
function workingDirHere({ device_id, working_dir }: SpaceRecord): string | undefined {
  const { currentDevice, devices } = useDeviceStore.getState();
  const isHere = !device_id || !currentDevice || isLocalControlDevice(device_id, currentDevice, devices);
  return (isHere && working_dir) || undefined;
}

/** An organisation's workspaces, without the archived ones and those in which the person works for a project. */
export function workspacesOf(spaces: readonly SpaceRecord[], organizationId: string): SpaceRecord[] {
  return spaces.filter(
    (space) =>
      space.organization_id === organizationId &&
      space.type === "workspace" &&
      !space.project_id &&
      !space.is_archived,
  );
}

/** The projects of an organisation to which the person belongs, without the archived ones. */
export const projectsOf = (spaces: readonly SpaceRecord[], organizationId: string): ProjectRecord[] =>
  spaces
    .filter(isProject)
    .filter((project) => project.organization_id === organizationId && !project.is_archived);

export const isProject = (space: SpaceRecord): space is ProjectRecord => space.type === "team_space";

const LIST_CHANGE_DELAY_MS = 500;
const listChanges = new Map<string, ReturnType<typeof setTimeout>>();

/** The server has another list now. Changes that follow each other closely cost one load. */
export function reloadSpacesSoon(organizationId: string): void {
  clearTimeout(listChanges.get(organizationId));
  const timer = setTimeout(() => {
    listChanges.delete(organizationId);
    void reloadSpaces(organizationId);
  }, LIST_CHANGE_DELAY_MS);
  listChanges.set(organizationId, timer);
}

/** A load under way may still bring what was before. */
export async function reloadSpaces(organizationId: string): Promise<void> {
  const { loadSpaces } = useSpaceStore.getState();
  if (loads.isRunning(organizationId)) await loadSpaces(organizationId);
  await loadSpaces(organizationId);
}

async function load(organizationId: string): Promise<void> {
  const isSameAccount = clearings.watch();
  try {
    const fetched = await WorkspaceApiService.listSpaces(organizationId);
    if (isSameAccount()) applySpaces(organizationId, fetched);
  } catch (error) {
    if (isSameAccount()) applyFailure(organizationId, error);
  }
}

function applySpaces(organizationId: string, fetched: SpaceRecord[]): void {
  cancelRetry(organizationId);
  keepSpaces(organizationId, fetched);
  const present = new Map(fetched.map((space) => [space.id, space]));
  const { spaces, selectedSpace } = useSpaceStore.getState();
  const selected = selectedSpace && present.get(selectedSpace.id);

  useSpaceStore.setState((state) => ({
    spaces: [...state.spaces.filter((space) => space.organization_id !== organizationId), ...fetched],
    ...(selected && { selectedSpace: selected }),
    error: null,
    loadErrorByOrganizationId: without(state.loadErrorByOrganizationId, organizationId),
    loadedOrganizationIds: [...new Set([...state.loadedOrganizationIds, organizationId])],
  }));
  // its folder may be another one now
  if (selected) tellHost(selected);
  for (const { id, organization_id } of spaces)
    if (organization_id === organizationId && !present.has(id)) void closeSpace(id);
}

function applyFailure(organizationId: string, error: unknown): void {
  const message = messageOf(error, "Failed to load spaces");
  log.error("Failed to load Space list:", error);
  const hasNone = !useSpaceStore.getState().spaces.some((space) => space.organization_id === organizationId);
  useSpaceStore.setState((state) => ({
    ...(hasNone && { spaces: [...state.spaces, ...keptSpaces(organizationId)] }),
    error: message,
    loadErrorByOrganizationId: { ...state.loadErrorByOrganizationId, [organizationId]: message },
    loadedOrganizationIds: state.loadedOrganizationIds.filter((id) => id !== organizationId),
  }));
  retryLater(organizationId);
}

function retryLater(organizationId: string): void {
  const attempt = (retries.get(organizationId)?.attempt ?? 0) + 1;
  cancelRetry(organizationId);
  const delay = RETRY_DELAYS_MS[attempt - 1];
  if (delay === undefined) return;
  const timer = setTimeout(() => void useSpaceStore.getState().loadSpaces(organizationId), delay);
  retries.set(organizationId, { attempt, timer });
}

function cancelRetry(organizationId: string): void {
  clearTimeout(retries.get(organizationId)?.timer);
  retries.delete(organizationId);
}

const messageOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback;

registerResetAction("spaces", "organizationLost", async (organizationId) => {
  keepSpaces(organizationId, []);
  const { spaces } = useSpaceStore.getState();
  const lost = spaces.filter(({ organization_id }) => organization_id === organizationId);
  if (lost.length === 0) return;
  const lostIds = new Set(lost.map(({ id }) => id));
  useSpaceStore.setState(({ spaces, selectedSpace }) => ({
    spaces: spaces.filter(({ id }) => !lostIds.has(id)),
    selectedSpace: selectedSpace && !lostIds.has(selectedSpace.id) ? selectedSpace : null,
  }));
  await Promise.all([...lostIds].map(closeSpace));
});

registerResetAction("spaces", "reconnected", async (organizationId) => {
  await useSpaceStore.getState().loadSpaces(organizationId);
  const error = useSpaceStore.getState().loadErrorByOrganizationId[organizationId];
  if (error) throw new Error(error);
});
