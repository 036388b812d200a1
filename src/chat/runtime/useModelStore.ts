import { create } from "zustand";
import { type CatalogModel, LLM_CATALOG, type ModelCatalog } from "#protocol/api/llm.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { delay, latestOnly, singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { readDeviceModels, useDeviceModels } from "./deviceModels.ts";

interface ModelState {
  /** The models that the person can talk to, in the catalogue's order. */
  availableModels: readonly CatalogModel[];
  /** The organisation's choice, and the person's own, which goes first. */
  defaultModelId: string | null;
  userDefaultModelId: string | null;
  /** The organisation whose list this is; set as soon as it begins to load. */
  loadedOrganizationId: string | null;
  /** When the list was loaded, in milliseconds; null until there is one. */
  modelsLoadedAt: number | null;
  isLoadingModels: boolean;
  modelLoadError: string | null;
  /** Begins a new list. Never fails: a failure stands in `modelLoadError` after some more tries. */
  loadModels(organizationId: string): Promise<void>;
  /** Keeps the list while it asks, and when nobody answers. A list of this age is good enough. */
  refreshModelsIfStale(options?: { maxAgeMs?: number; force?: boolean }): Promise<void>;
}

const RETRY_DELAYS_MS = [2_000, 4_000, 8_000];
const FRESH_MS = 30_000;

const NOTHING = {
  availableModels: [],
  defaultModelId: null,
  userDefaultModelId: null,
  loadedOrganizationId: null,
  modelsLoadedAt: null,
  isLoadingModels: false,
  modelLoadError: null,
};

const log = createLogger("Models");
const loads = latestOnly();
const refreshes = singleFlight<void>();

/** The models that an organisation's conversations can go on with. */
export const useModelStore = create<ModelState>()((set, get) => ({
  ...NOTHING,

  async loadModels(organizationId) {
    const isLatest = loads.start();
    set({ ...NOTHING, loadedOrganizationId: organizationId, isLoadingModels: true });
    for (const pause of [...RETRY_DELAYS_MS, null]) {
      try {
        const catalog = await fetchCatalog(organizationId);
        if (isLatest()) set({ ...listed(catalog), isLoadingModels: false });
        return;
      } catch (error) {
        if (!isLatest()) return;
        if (pause === null) {
          log.error("Failed to load model list (retries exhausted):", error);
          const text = failureText(error, i18n.t("chat:errors.modelLoadFailed", "模型列表加载失败"));
          return set({ isLoadingModels: false, modelLoadError: text });
        }
        log.warn(`the models could not be loaded, again in ${pause} ms:`, error);
        await delay(pause);
        if (!isLatest()) return;
      }
    }
  },

  async refreshModelsIfStale({ maxAgeMs = FRESH_MS, force = false } = {}) {
    const { loadedOrganizationId: organizationId, isLoadingModels, modelsLoadedAt, loadModels } = get();
    if (!organizationId || (isLoadingModels && !force)) return;
    if (modelsLoadedAt === null) return loadModels(organizationId);
    if (!force && Date.now() - modelsLoadedAt < maxAgeMs) return;
    // what has just changed may be missing in an answer that is on its way
    if (force) refreshes.forget();
    await refreshes.run(organizationId, async () => {
      const isLatest = force ? loads.start() : loads.watch();
      try {
        const catalog = await fetchCatalog(organizationId);
        if (isLatest()) set(listed(catalog));
      } catch (error) {
        log.warn("the models could not be refreshed, the list stays:", error);
      }
    });
  },
}));

/** Loads an organisation's models, with those that answer on this computer alone. */
async function fetchCatalog(organization_id: string): Promise<ModelCatalog> {
  const [catalog, here] = await Promise.all([
    apiService.call(LLM_CATALOG.LIST, { query: { organization_id, use_case: "chat" } }),
    readDeviceModels(),
  ]);
  return here.length > 0 ? { ...catalog, models: [...catalog.models, ...here] } : catalog;
}

const listed = ({ models, default_model_id, user_default_model_id }: ModelCatalog) => ({
  availableModels: models,
  defaultModelId: default_model_id,
  userDefaultModelId: user_default_model_id || null,
  modelsLoadedAt: Date.now(),
  modelLoadError: null,
});

registerResetAction("models", "reset", () => {
  loads.cancel();
  useModelStore.setState(NOTHING);
});
registerResetAction("models", "reconnected", () =>
  useModelStore.getState().refreshModelsIfStale({ force: true }),
);

/**
 * The model that answers: the one that was chosen, else the person's last choice with this agent, else the defaults.
 * One that is gone counts no more. Nothing where there is none, or none is known yet.
 */
export function modelFor(
  chosenId: string | null | undefined,
  agentId?: string | null,
): CatalogModel | undefined {
  const models = useModelStore.getState();
  const here = useDeviceModels.getState().main[models.loadedOrganizationId ?? ""];
  return pickModel(models, chosenId, here, preferredModelId(useAgentStore.getState(), agentId));
}

/** The same for a screen. */
export function useModelFor(
  chosenId: string | null | undefined,
  agentId?: string | null,
): CatalogModel | undefined {
  const preferredId = useAgentStore((state) => preferredModelId(state, agentId));
  const preferredHere = useDeviceModels(({ main }) => main);
  return useModelStore((state) =>
    pickModel(state, chosenId, preferredHere[state.loadedOrganizationId ?? ""], preferredId),
  );
}

const preferredModelId = (
  { agents, selectedAgent }: ReturnType<typeof useAgentStore.getState>,
  agentId: string | null | undefined,
) => (agentId ? agents[agentId] : selectedAgent)?.preferred_model_id;

type Choices = Pick<ModelState, "availableModels" | "userDefaultModelId" | "defaultModelId">;

export function pickModel(
  { availableModels, userDefaultModelId, defaultModelId }: Choices,
  ...wishes: (string | null | undefined)[]
): CatalogModel | undefined {
  for (const id of [...wishes, userDefaultModelId, defaultModelId]) {
    const model = id && availableModels.find((candidate) => candidate.id === id);
    if (model) return model;
  }
  return availableModels[0];
}
