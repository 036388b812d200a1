import { randomUUID } from "node:crypto";
import {
  type CatalogModel,
  type CreateModelRequest,
  DEFAULT_EFFORT,
  type ModelCapabilities,
  type ModelRecord,
  type ModelRoute,
  PERFORMANCE_PROFILES,
  type UpdateModelRequest,
} from "#protocol/api/llm.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import { priceOf } from "../billing/use.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import type { OfferedModel } from "./discovery.ts";
import { llmFailure } from "./failures.ts";
import { type ProviderRow, requireProvider } from "./providers.ts";
import { mayDo } from "./rights.ts";
import { serviceOf } from "./services.ts";

interface ModelRow {
  id: string;
  provider_id: string;
  model_name: string;
  display_name: string;
  context_window_tokens: number;
  /** How many of those the model's server was found to hold. */
  held_tokens: number | null;
  max_output_tokens: number | null;
  capabilities_config: string;
}

export interface KnownModel {
  model: ModelRow;
  provider: ProviderRow;
}

const REASONING_EFFORTS = ["low", "medium", "high"];

/** The model with its provider, if this person may do that with it. */
export function requireModel(
  backend: Backend,
  userId: string,
  what: "use" | "manage",
  modelId: string,
): KnownModel {
  const model = backend.db.get<ModelRow>`SELECT * FROM llm_models WHERE id = ${modelId}`;
  if (!model) throw failure("NOT_FOUND");
  return { model, provider: requireProvider(backend, userId, what, model.provider_id) };
}

/**
 * A model that somebody has chosen before, as long as they can go on with it: what works while they are away can't choose
 * another one. Those of their own plan are known to their devices alone.
 */
export function stillUsable(backend: Backend, userId: string, modelId: string | null): string | null {
  if (!modelId || isDeviceModel(modelId)) return modelId;
  const { db } = backend;
  const model = db.get<ModelRow>`SELECT * FROM llm_models WHERE id = ${modelId}`;
  const provider = model && db.get<ProviderRow>`SELECT * FROM llm_providers WHERE id = ${model.provider_id}`;
  if (!provider || !mayDo(backend, userId, "use", provider)) return null;
  return modelRecordOf(backend, { model, provider }).is_ready ? modelId : null;
}

/**
 * All that somebody may use in an organisation: the organisation's first, what costs it credits last, the newest of each
 * provider first.
 */
export function modelsFor(backend: Backend, userId: string, organizationId: string): KnownModel[] {
  const rows = backend.db.all<ModelRow & { provider: string }>`SELECT llm_models.*, json_object(
      'id', llm_providers.id, 'organization_id', organization_id, 'user_id', user_id, 'scope', scope,
      'provider_name', provider_name, 'provider_key', provider_key, 'display_name', llm_providers.display_name,
      'base_url', base_url, 'created_at', llm_providers.created_at) AS provider
    FROM llm_models JOIN llm_providers ON llm_providers.id = provider_id
    WHERE organization_id = ${organizationId} OR scope = 'global'
    ORDER BY scope = 'global', scope, llm_providers.created_at, provider_id, llm_models.rowid`;
  return rows
    .map(({ provider, ...model }) => ({ model, provider: JSON.parse(provider) as ProviderRow }))
    .filter(({ provider }) => mayDo(backend, userId, "use", provider));
}

export function insertModel(
  { db, now }: Backend,
  provider: ProviderRow,
  { model_name, display_name, context_window_tokens, capabilities_config = {} }: CreateModelRequest,
  { held_tokens, max_output_tokens }: Pick<ModelRow, "held_tokens" | "max_output_tokens"> = {
    held_tokens: null,
    max_output_tokens: null,
  },
): string {
  const id = randomUUID();
  const inserted = db.run`INSERT INTO llm_models (id, provider_id, model_name, display_name, context_window_tokens,
      held_tokens, max_output_tokens, capabilities_config, created_at)
    VALUES (${id}, ${provider.id}, ${model_name}, ${display_name},
      ${context_window_tokens ?? serviceOf(provider).context_window_tokens}, ${held_tokens}, ${max_output_tokens},
      ${JSON.stringify(capabilities_config)}, ${isoTime(now())})
    ON CONFLICT DO NOTHING`;
  if (!inserted) throw llmFailure("MODEL_EXISTS");
  return id;
}

export function insertOffered(backend: Backend, provider: ProviderRow, offered: OfferedModel): string {
  const { name, display_name, context_window_tokens } = offered;
  const { supports_streaming, supports_vision, supports_function_calling, supports_reasoning } = offered;
  const capabilities_config = {
    supports_streaming,
    supports_vision,
    supports_function_calling,
    supports_reasoning,
  };
  const request = { provider_id: provider.id, model_name: name, display_name, context_window_tokens };
  return insertModel(backend, provider, { ...request, capabilities_config }, offered);
}

export function updateModel({ db }: Backend, model: ModelRow, changes: UpdateModelRequest): void {
  const { model_name, display_name, context_window_tokens } = { ...model, ...changes };
  const taken = db.get`SELECT 1 FROM llm_models
    WHERE provider_id = ${model.provider_id} AND model_name = ${model_name} AND id <> ${model.id}`;
  if (taken) throw llmFailure("MODEL_EXISTS");
  const capabilities = changes.capabilities_config
    ? JSON.stringify({ ...JSON.parse(model.capabilities_config), ...changes.capabilities_config })
    : model.capabilities_config;
  // whoever sets it anew knows better than what was found out
  const held = context_window_tokens === model.context_window_tokens ? model.held_tokens : null;
  db.run`UPDATE llm_models SET model_name = ${model_name}, display_name = ${display_name},
    context_window_tokens = ${context_window_tokens}, held_tokens = ${held}, capabilities_config = ${capabilities}
    WHERE id = ${model.id}`;
}

/** Notes how much a service holds, and answers whether that changes how much can be read. */
export function noteHeld({ db }: Pick<Backend, "db">, model: ModelRow, held_tokens: number): boolean {
  const before = windowOf(model);
  db.run`UPDATE llm_models SET held_tokens = ${held_tokens} WHERE id = ${model.id}`;
  return windowOf({ ...model, held_tokens }) !== before;
}

const windowOf = ({ context_window_tokens: could, held_tokens: held }: ModelRow) =>
  Math.min(could, held ?? could);

export function modelRecordOf(
  backend: Pick<Backend, "db" | "terms">,
  { model, provider }: KnownModel,
): ModelRecord {
  const { db } = backend;
  const { keys, active } = db.get<{ keys: number; active: number }>`SELECT count(*) AS keys,
    count(*) FILTER (WHERE is_active = 1) AS active FROM llm_keys WHERE provider_id = ${provider.id}`!;
  return {
    id: model.id,
    name: model.model_name,
    display_name: model.display_name,
    provider_id: provider.id,
    provider_name: provider.provider_name,
    provider_scope: provider.scope,
    provider_display_name: provider.display_name,
    base_url: provider.base_url,
    max_tokens: model.context_window_tokens,
    held_tokens: model.held_tokens,
    max_output_tokens: model.max_output_tokens,
    capabilities_config: JSON.parse(model.capabilities_config),
    is_ready: active > 0 || (keys === 0 && !serviceOf(provider).api_key_required),
    provider_enabled: keys === 0 || active > 0,
    ...(provider.scope === "global" && { price: priceOf(backend, { provider, model }) }),
    ...capabilitiesOf(model),
  };
}

export function catalogModelOf(
  backend: Pick<Backend, "terms">,
  { model, provider }: KnownModel,
  defaultId: string | null,
): CatalogModel {
  const capabilities = capabilitiesOf(model);
  const price = provider.scope === "global" ? priceOf(backend, { provider, model }) : undefined;
  return {
    id: model.id,
    name: model.model_name,
    model_name: model.model_name,
    display_name: model.display_name,
    provider: provider.provider_name,
    provider_id: provider.id,
    provider_display_name: provider.display_name,
    provider_scope: provider.scope,
    description: "",
    max_tokens: windowOf(model),
    context_window_tokens: windowOf(model),
    max_output_tokens: model.max_output_tokens,
    cost_per_1k_tokens: price?.input ?? 0,
    ...(price && { price }),
    billing_type: price ? "credits" : "own_key",
    is_local: isPrivateHost(provider.base_url),
    is_default: model.id === defaultId,
    runtime_controls: [],
    runtime_profile: {
      ...(capabilities.supports_reasoning && {
        thinking: {
          supported: true,
          effort_levels: REASONING_EFFORTS,
          off_supported: false,
          default_effort: DEFAULT_EFFORT,
        },
      }),
      ...(serviceOf(provider).answer_styles?.test(model.model_name) && {
        performance_profiles: PERFORMANCE_PROFILES,
      }),
    },
    ...capabilities,
  };
}

export function routeOf(
  backend: Pick<Backend, "terms">,
  { model, provider }: KnownModel,
  isWindowKnown = true,
): ModelRoute {
  return {
    protocol: serviceOf(provider).protocol,
    model_name: model.model_name,
    display_name: model.display_name,
    provider_id: provider.id,
    context_window_tokens: windowOf(model),
    is_window_known: isWindowKnown,
    max_output_tokens: model.max_output_tokens,
    capabilities: capabilitiesOf(model),
    is_local: isPrivateHost(provider.base_url),
    ...(provider.scope === "global" && { price: priceOf(backend, { provider, model }) }),
  };
}

function capabilitiesOf(model: ModelRow): ModelCapabilities {
  const config = JSON.parse(model.capabilities_config) as Partial<ModelCapabilities>;
  return {
    supports_streaming: config.supports_streaming !== false,
    supports_function_calling: config.supports_function_calling !== false,
    supports_vision: config.supports_vision === true,
    supports_reasoning: config.supports_reasoning === true,
  };
}
