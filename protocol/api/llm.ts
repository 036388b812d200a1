import { path } from "./path.ts";

/** Which language models there are, and which an organisation and its members use. */
export const LLM_CATALOG = {
  LIST: "/services/llm/catalog",
} as const;

export const LLM_ORGANIZATION = {
  PROVIDERS: (organizationId: string) => path`/llm/organizations/${organizationId}/providers`,
  PROVIDER_DETAIL: (organizationId: string, providerId: string) =>
    path`/llm/organizations/${organizationId}/providers/${providerId}`,
  PROVIDER_PROBE: (organizationId: string, providerId: string) =>
    path`/llm/organizations/${organizationId}/providers/${providerId}/probe`,
  PROVIDER_KEYS: (organizationId: string, providerId: string) =>
    path`/llm/organizations/${organizationId}/providers/${providerId}/keys`,
  PROVIDER_KEY_DETAIL: (organizationId: string, providerId: string, keyId: string) =>
    path`/llm/organizations/${organizationId}/providers/${providerId}/keys/${keyId}`,
  MODELS: (organizationId: string) => path`/llm/organizations/${organizationId}/models`,
  MODEL_DETAIL: (organizationId: string, modelId: string) =>
    path`/llm/organizations/${organizationId}/models/${modelId}`,
  DEFAULT_MODEL: (organizationId: string) => path`/llm/organizations/${organizationId}/default-model`,
  USER_DEFAULT_MODEL: (organizationId: string) =>
    path`/llm/organizations/${organizationId}/default-model/mine`,
  SUBAGENT_MODEL: (organizationId: string) => path`/llm/organizations/${organizationId}/subagent-model`,
  USER_SUBAGENT_MODEL: (organizationId: string) =>
    path`/llm/organizations/${organizationId}/subagent-model/mine`,
} as const;

export const LLM_VALIDATE = "/llm/providers/validate";
export const LLM_SEARCH_MODELS = "/llm/models/search";
