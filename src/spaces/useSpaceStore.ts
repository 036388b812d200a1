import { create } from "zustand";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { type ById, keepEntries, without } from "#src/services/byId.ts";
import { latestOnly, singleFlight } from "#src/services/flow.ts";
import { hostSpace } from "#src/services/hostSpace.ts";
import { pushHostTurnState } from "#src/services/hostTurnPush.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { closeSpace } from "#src/shell/spaceDeletion.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";

export type SpaceRecord = WorkspaceRecord;

export interface AgentRecord {
  id: string;
  name?: string;
  agent_config?: Record<string, unknown>;
  control_device_id?: string | null;
  bound_device_id?: string | null;
}

interface SpaceState {
  /** Every loaded space of every loaded organisation. */
  spaces: readonly SpaceRecord[];
  selectedSpace: SpaceRecord | null;
  agentCache: ById<AgentRecord>;
  selectedAgent: AgentRecord | null;
  error: string | null;
  loadErrorByOrganizationId: ById<string>;
  loadedOrganizationIds: readonly string[];
  /** Never fails: a failure stands in `loadErrorByOrganizationId` and is tried again. */
  loadSpaces(organizationId: string): Promise<void>;
  refreshSpace(spaceId: string): Promise<void>;
  selectSpace(space: SpaceRecord | null): void;
  loadAgent(agentId: string, options?: { force?: boolean }): Promise<AgentRecord | null>;
  clearSpaces(): void;
}

const RETRY_DELAYS_MS = [2_000, 4_000, 8_000];

const EMPTY = {
  spaces: [],
  selectedSpace: null,
  agentCache: {},
  selectedAgent: null,
  error: null,
  loadErrorByOrganizationId: {},
  loadedOrganizationIds: [],
};

const log = createLogger("Space");
const loads = singleFlight<void>();
const retries = new Map<string, { attempt: number; timer: ReturnType<typeof setTimeout> }>();
/** What was asked before the spaces were cleared is not wanted any more. */
const clearings = latestOnly();
let fetchAgent: ((agentId: string) => Promise<AgentRecord>) | undefined;

/** The agents' room says how an agent is read from the server. */
export function setAgentLoader(load: (agentId: string) => Promise<AgentRecord>): void {
  fetchAgent = load;
}

let crawlspaceOf: ((spaceId: string) => string | undefined) | undefined;

/** The browser's room says under which id it keeps cookies, history and open pages for a space. */
export function setCrawlspaceResolver(resolve: typeof crawlspaceOf): void {
  crawlspaceOf = resolve;
}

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
    const organizationId = space?.organization_id ?? accounts().organizationId();
    set({ selectedSpace: space });
    hostSpace.tell({
      spaceId: space?.id ?? null,
      crawlspaceId: space && crawlspaceOf?.(space.id),
      organizationId,
      // another device's folder may have its like here, which the user never meant
      workingDir: space && isElsewhere(space) ? null : space?.working_dir,
    });
    if (space) pushHostTurnState({ workspace: { id: space.id } });
  },

  async loadAgent(agentId, { force = false } = {}) {
    const cached = get().agentCache[agentId];
    if ((cached && !force) || !fetchAgent) return cached ?? null;
    const isSameAccount = clearings.watch();
    try {
      const agent = await fetchAgent(agentId);
      if (!isSameAccount()) return null;
      set((state) => ({
        agentCache: { ...state.agentCache, [agentId]: agent },
        ...(state.selectedAgent?.id === agentId && { selectedAgent: agent }),
      }));
      return agent;
    } catch (error) {
      log.error("Failed to load Agent:", error);
      if (isSameAccount() && get().selectedAgent?.id === agentId)
        set({ error: messageOf(error, "Failed to load agent") });
      return null;
    }
  },

  clearSpaces() {
    clearings.cancel();
    loads.forget();
    for (const { timer } of retries.values()) clearTimeout(timer);
    retries.clear();
    set(EMPTY);
  },
}));

function isElsewhere({ device_id }: SpaceRecord): boolean {
  const here = accounts().deviceId();
  return Boolean(device_id && here && device_id !== here);
}

/** An organisation's workspaces, without the archived ones. */
export function workspacesOf(spaces: readonly SpaceRecord[], organizationId: string): SpaceRecord[] {
  return spaces.filter(
    (space) => space.organization_id === organizationId && space.type === "workspace" && !space.is_archived,
  );
}

async function load(organizationId: string): Promise<void> {
  const isSameAccount = clearings.watch();
  try {
    const fetched = await WorkspaceApiService.list(organizationId);
    if (isSameAccount()) applySpaces(organizationId, fetched);
  } catch (error) {
    if (isSameAccount()) applyFailure(organizationId, error);
  }
}

function applySpaces(organizationId: string, fetched: SpaceRecord[]): void {
  cancelRetry(organizationId);
  const present = new Set(fetched.map(({ id }) => id));
  const { spaces } = useSpaceStore.getState();
  for (const { id, organization_id } of spaces)
    if (organization_id === organizationId && !present.has(id)) void closeSpace(id);

  useSpaceStore.setState((state) => ({
    spaces: [...state.spaces.filter((space) => space.organization_id !== organizationId), ...fetched],
    error: null,
    loadErrorByOrganizationId: without(state.loadErrorByOrganizationId, organizationId),
    loadedOrganizationIds: [...new Set([...state.loadedOrganizationIds, organizationId])],
  }));
}

function applyFailure(organizationId: string, error: unknown): void {
  const message = messageOf(error, "Failed to load spaces");
  log.error("Failed to load Space list:", error);
  useSpaceStore.setState((state) => ({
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
  const { spaces } = useSpaceStore.getState();
  const lost = spaces.filter(({ organization_id }) => organization_id === organizationId);
  if (lost.length === 0) return;
  const lostIds = new Set(lost.map(({ id }) => id));
  const lostAgentIds = new Set(lost.map(({ agent_id }) => agent_id));
  useSpaceStore.setState(({ spaces, agentCache, selectedSpace, selectedAgent }) => {
    const stillSelected = selectedSpace && !lostIds.has(selectedSpace.id) ? selectedSpace : null;
    return {
      spaces: spaces.filter(({ id }) => !lostIds.has(id)),
      agentCache: keepEntries(agentCache, (id) => !lostAgentIds.has(id)),
      selectedSpace: stillSelected,
      selectedAgent: stillSelected && selectedAgent,
    };
  });
  await Promise.all([...lostIds].map(closeSpace));
});

registerResetAction("spaces", "reconnected", async (organizationId) => {
  await useSpaceStore.getState().loadSpaces(organizationId);
  const error = useSpaceStore.getState().loadErrorByOrganizationId[organizationId];
  if (error) throw new Error(error);
});
