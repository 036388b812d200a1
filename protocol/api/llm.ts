import type { ModelPrice } from "../agent/credits.ts";
import { get, path, post, put, remove } from "./path.ts";

/** Which language models there are for somebody in an organisation, and how each is reached. */
export const LLM_CATALOG = {
  /** The models of an organisation; without one, of the person's own. */
  LIST: get<ModelCatalog, { organization_id?: string; use_case?: string }>`/services/llm/catalog`,
  /** Refuses like the request itself would. */
  BILLING_PRECHECK: post<BillingPrecheck, BillingPrecheckRequest>`/services/llm/billing-precheck`,
} as const;

/** What the host needs to speak with the services itself. The keys stay with the backend. */
export const LLM_MODEL = {
  ROUTE: (modelId: string) => get<ModelRoute>`/llm/models/${modelId}/route`,
  /** A request has shown that the service holds less than was known. */
  HELD: (modelId: string) => put<null, { held_tokens: number }>`/llm/models/${modelId}/held`,
  /**
   * Takes the place of the service's own address: what follows, such as "/chat/completions", is passed on with the
   * address, the key and the name of the model. Answers that come from the service carry `SERVICE_ANSWER_HEADER`.
   */
  RELAY: (modelId: string) => path`/llm/relay/${modelId}`,
} as const;

/** Tells a refusal of the service, such as a 401 for its key, from one of the backend. */
export const SERVICE_ANSWER_HEADER = "x-norvane-service-answer";

export const LLM_ORGANIZATION = {
  PROVIDERS: (organizationId: string) =>
    get<{ providers: ProviderRecord[] }>`/llm/organizations/${organizationId}/providers`,
  CREATE_PROVIDER: (organizationId: string) =>
    post<CreatedProvider, CreateProviderRequest>`/llm/organizations/${organizationId}/providers`,
  PROVIDER_DETAIL: (organizationId: string, providerId: string) =>
    put<null, UpdateProviderRequest>`/llm/organizations/${organizationId}/providers/${providerId}`,
  DELETE_PROVIDER: (organizationId: string, providerId: string) =>
    remove`/llm/organizations/${organizationId}/providers/${providerId}`,
  /** Level 0 asks the service for its models, level 1 also a model for a word. */
  PROVIDER_PROBE: (organizationId: string, providerId: string) =>
    post<ProbeResult>`/llm/organizations/${organizationId}/providers/${providerId}/probe`,
  /** The keys of a provider, for those who manage it. */
  PROVIDER_KEYS: (organizationId: string, providerId: string) =>
    get<ProviderKeyRecord[]>`/llm/organizations/${organizationId}/providers/${providerId}/keys`,
  CREATE_KEY: (organizationId: string, providerId: string) =>
    post<
      ProviderKeyRecord,
      CreateProviderKeyRequest
    >`/llm/organizations/${organizationId}/providers/${providerId}/keys`,
  PROVIDER_KEY_DETAIL: (organizationId: string, providerId: string, keyId: string) =>
    put<
      ProviderKeyRecord,
      UpdateProviderKeyRequest
    >`/llm/organizations/${organizationId}/providers/${providerId}/keys/${keyId}`,
  DELETE_KEY: (organizationId: string, providerId: string, keyId: string) =>
    remove`/llm/organizations/${organizationId}/providers/${providerId}/keys/${keyId}`,
  MODELS: (organizationId: string) => get<ModelSettings>`/llm/organizations/${organizationId}/models`,
  CREATE_MODEL: (organizationId: string) =>
    post<ModelRecord, CreateModelRequest>`/llm/organizations/${organizationId}/models`,
  MODEL_DETAIL: (organizationId: string, modelId: string) =>
    put<ModelRecord, UpdateModelRequest>`/llm/organizations/${organizationId}/models/${modelId}`,
  DELETE_MODEL: (organizationId: string, modelId: string) =>
    remove`/llm/organizations/${organizationId}/models/${modelId}`,
  DEFAULT_MODEL: (organizationId: string) =>
    put<null, { model_id: string }>`/llm/organizations/${organizationId}/default-model`,
  /** A person's own default model; null follows the organisation's. */
  USER_DEFAULT_MODEL: (organizationId: string) =>
    put<null, { model_id: string | null }>`/llm/organizations/${organizationId}/default-model/mine`,
  SUBAGENT_MODEL: (organizationId: string) =>
    put<null, SubagentPolicy<"inherit">>`/llm/organizations/${organizationId}/subagent-model`,
  USER_SUBAGENT_MODEL: (organizationId: string) =>
    put<
      null,
      SubagentPolicy<"inherit" | "inherit_main">
    >`/llm/organizations/${organizationId}/subagent-model/mine`,
} as const;

/** Tries a provider's key. Its parameters stand in the query: `provider_name`, `organization_id`, `provider_key`. */
export const LLM_VALIDATE = post<{ valid: boolean; message?: string }>`/llm/providers/validate`;
/** The models that a provider's service offers, whether they are registered here or not. */
export const LLM_SEARCH_MODELS = get<
  { models: FoundModel[] },
  { keyword: string; organization_id?: string; provider_id?: string }
>`/llm/models/search`;

/** Gateway messages about models. */
export const LLM_EVENT = {
  /** Told to all who can use them when a service, its keys or models have changed, or what is chosen among them. */
  CHANGED: "llm.changed",
} as const;

export interface ModelsChangedPayload {
  organization_id: string;
}

/** How a service is spoken with. */
export type ModelProtocol = "openai_compatible" | "openai" | "anthropic" | "google";

/**
 * Whose the model is: the organisation's, the person's own, or offered to everybody by whoever runs this installation.
 */
export type ModelScope = "organization" | "user" | "global";
/** The scopes of models that people connect themselves. */
export type OwnScope = Exclude<ModelScope, "global">;

export interface ModelRoute {
  protocol: ModelProtocol;
  model_name: string;
  display_name: string;
  /** The provider's id, to know when a session has gone over to another one. */
  provider_id: string;
  context_window_tokens: number;
  /** False while a server at home hasn't loaded the model: only then it tells how much it holds. */
  is_window_known: boolean;
  max_output_tokens: number | null;
  capabilities: ModelCapabilities;
  /** Whether the service runs on this machine or beside it. */
  is_local: boolean;
  /** The model's price, where it has one of its own. */
  price?: ModelPrice;
}

export interface ModelCapabilities {
  supports_streaming: boolean;
  supports_vision: boolean;
  supports_function_calling: boolean;
  /** Whether the model takes a `reasoning_effort`. */
  supports_reasoning: boolean;
}

/** The models that the pickers show. */
export interface ModelCatalog {
  models: CatalogModel[];
  /** The services that one can connect, by their type. */
  providers: Record<string, ServiceDescription>;
  default_model_name: string | null;
  default_model_id: string | null;
  user_default_model_id: string | null;
}

export interface CatalogModel extends ModelCapabilities {
  id: string;
  name: string;
  model_name: string;
  display_name: string;
  /** The type of its service, such as "openai". */
  provider: string;
  provider_id: string;
  provider_display_name: string;
  provider_scope: ModelScope;
  description: string;
  max_tokens: number;
  context_window_tokens: number;
  max_output_tokens: number | null;
  /** What 1,000 tokens cost that the model reads for the first time, in credits. */
  cost_per_1k_tokens: number;
  /** The price of a model that costs the organisation credits. */
  price?: ModelPrice;
  /** Whether the model's use costs the organisation credits. */
  billing_type: "own_key" | "credits" | "chatgpt_subscription";
  /** Whether the service runs on this machine or beside it. */
  is_local: boolean;
  is_default: boolean;
  runtime_controls: never[];
  runtime_profile: {
    thinking?: ThinkingProfile;
    /** How long and careful its answers can be told to be; missing where they can't. */
    performance_profiles?: readonly PerformanceProfile[];
  };
}

export const PERFORMANCE_PROFILES = ["concise", "balanced", "thorough"] as const;
export type PerformanceProfile = (typeof PERFORMANCE_PROFILES)[number];
/** The performance that counts until somebody chooses another one. */
export const DEFAULT_PROFILE: PerformanceProfile = "balanced";

/** How hard a model thinks until somebody chooses. */
export const DEFAULT_EFFORT = "medium";

interface ThinkingProfile {
  supported: boolean;
  effort_levels: string[];
  off_supported: boolean;
  default_effort: string;
  /** The ways in which a model without levels can think: "off", "standard", "deep". */
  modes?: string[];
  default_mode?: string;
}

export interface ServiceDescription {
  display_name: string;
  /** The service's usual address; empty where people type their own. */
  default_base_url: string;
  /**
   * The address and page for people outside of China, where that is a difference: a key works only where it was made.
   */
  international?: { base_url: string; key_url: string };
  api_key_required: boolean;
  supports_openai_compat: boolean;
  group: "recommended" | "more" | "other";
  /** Where to get a key. */
  key_url?: string;
}

export interface ProviderRecord {
  id: string;
  provider_name: string;
  /** The provider's name within the organisation. */
  provider_key: string;
  display_name: string;
  base_url: string;
  scope: ModelScope;
  protocol: ModelProtocol;
  /** The service's key with most of it hidden; null when it needs none. */
  api_key_preview: string | null;
  key_count: number;
  model_count: number;
  is_enabled: boolean;
  /** Whether the person who asks may change the provider and its keys. */
  can_manage: boolean;
  created_at: string;
}

export interface CreateProviderRequest {
  provider_name: string;
  provider_key: string;
  display_name: string;
  base_url: string;
  api_key?: string;
  scope?: ModelScope;
  /** Whether to add the models that the service offers as well, and a default model where there is none yet. */
  discover_models?: boolean;
}

export interface CreatedProvider {
  provider_id: string;
  models: ModelRecord[];
}

export interface UpdateProviderRequest {
  display_name?: string;
  /** The service's address; another server only together with a key. */
  base_url?: string;
  api_key?: string;
}

export interface ProbeResult {
  valid: boolean;
  latency_ms: number;
  error?: string;
  error_code?: ServiceErrorCode;
  status_code?: number;
  details?: Record<string, unknown>;
}

/** Why a service didn't do what was asked. */
export type ServiceErrorCode =
  | "AUTH_FAILED"
  | "QUOTA_EXCEEDED"
  | "RATE_LIMITED"
  | "NOT_FOUND"
  | "TIMEOUT"
  | "NETWORK"
  | "SERVER_ERROR"
  | "UNKNOWN";

export interface ProviderKeyRecord {
  id: string;
  label: string;
  api_key_preview: string;
  /** The lowest goes first. */
  priority: number;
  /** Until when the key is switched off, while it is. */
  disabled_until: string | null;
  /** Until when the key rests after the service refused it. */
  cooldown_until: string | null;
  total_requests: number;
  error_count: number;
  last_error: string | null;
}

export interface CreateProviderKeyRequest {
  api_key: string;
  label?: string;
  priority?: number;
}

export interface UpdateProviderKeyRequest {
  is_active?: boolean;
  label?: string;
  priority?: number;
}

export interface ModelSettings {
  models: ModelRecord[];
  default_model_id: string | null;
  user_default_model_id: string | null;
  subagent_policy: SubagentPolicy<"inherit">;
  user_subagent_policy: SubagentPolicy<"inherit" | "inherit_main">;
}

export interface ModelRecord extends ModelCapabilities {
  id: string;
  /** The model's name at the service. */
  name: string;
  display_name: string;
  provider_id: string;
  provider_name: string;
  provider_scope: ModelScope;
  provider_display_name: string;
  base_url: string;
  /** The context window. */
  max_tokens: number;
  /** How much of the context window the service was found to hold. */
  held_tokens: number | null;
  max_output_tokens: number | null;
  capabilities_config: Record<string, unknown>;
  /** Whether the model's provider has a key that works, or needs none. */
  is_ready: boolean;
  provider_enabled: boolean;
  /** The price of a model that costs the organisation credits. */
  price?: ModelPrice;
}

export interface CreateModelRequest {
  provider_id: string;
  model_name: string;
  display_name: string;
  context_window_tokens?: number;
  capabilities_config?: Record<string, unknown>;
}

export type UpdateModelRequest = Partial<Omit<CreateModelRequest, "provider_id">>;

export type SubagentPolicy<Following extends string> =
  | { mode: Following; model_id?: null }
  | { mode: "fixed"; model_id: string };

export interface FoundModel extends ModelCapabilities {
  name: string;
  display_name: string;
  provider_id: string;
  provider_name: string;
  max_tokens: number;
  /** Whether the model is among the organisation's already. */
  is_added: boolean;
}

export interface BillingPrecheckRequest {
  organization_id: string;
  model_id: string;
  estimated_tokens: number;
}

export interface BillingPrecheck {
  allowed: true;
  /**
   * What the request may cost, in credits of the organisation: models that it or its people have connected cost none.
   */
  estimated_cost: number;
}
