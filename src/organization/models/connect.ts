import {
  type CreateProviderRequest,
  LLM_ORGANIZATION,
  type ModelScope,
  type ProviderRecord,
} from "#protocol/api/llm.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { SERVICE_TIMEOUT_MS } from "./probe.ts";
import { suggestProviderKey } from "./providerKey.ts";

export interface ServiceConnection {
  providerName: string;
  displayName: string;
  baseUrl: string;
  /** Where services of this type usually are. */
  officialBaseUrl: string;
  /** None for a server that asks for none. */
  apiKey?: string | undefined;
  scope: ModelScope;
  /** For a service that doesn't tell which models it has. */
  modelName?: string | undefined;
}

/** What an earlier try has left on the server: the name under which it would stand there. */
export interface Attempt {
  providerKey?: string;
}

/**
 * Connects a service, and answers its id. A failure leaves nothing behind, unless the connection broke off or the
 * model had to be named, which nobody has heard of yet: the next try with the same `attempt` then goes on from there.
 */
export async function connectService(
  organizationId: string,
  connection: ServiceConnection,
  attempt: Attempt,
): Promise<string> {
  const { providerName, displayName, baseUrl, apiKey, scope, modelName } = connection;
  const providers = await listProviders(organizationId);
  const begun = findBegun(providers, attempt, scope);
  if (begun) {
    // the person may have corrected what they typed
    await apiService.call(LLM_ORGANIZATION.PROVIDER_DETAIL(organizationId, begun.id), {
      method: "PUT",
      body: { display_name: displayName, base_url: baseUrl, ...(apiKey && { api_key: apiKey }) },
    });
    if (modelName) await addModel(organizationId, begun.id, modelName);
    return begun.id;
  }

  const existingKeys = providers.map((provider) => provider.provider_key);
  const { officialBaseUrl } = connection;
  attempt.providerKey = suggestProviderKey(providerName, baseUrl, { officialBaseUrl, existingKeys });
  const request: CreateProviderRequest = {
    provider_name: providerName,
    provider_key: attempt.providerKey,
    display_name: displayName,
    base_url: baseUrl,
    scope,
    ...(apiKey && { api_key: apiKey }),
    discover_models: !modelName,
  };
  const providerId = await create(organizationId, request, attempt);
  if (modelName) await addModel(organizationId, providerId, modelName);
  return providerId;
}

/** Without an answer it may have come about all the same. */
async function create(organizationId: string, request: CreateProviderRequest, attempt: Attempt) {
  try {
    const created = await apiService.call(LLM_ORGANIZATION.CREATE_PROVIDER(organizationId), {
      body: request,
      timeoutMs: SERVICE_TIMEOUT_MS,
    });
    return created.provider_id;
  } catch (error) {
    const isAnswered = error instanceof ApiError && error.status !== 0;
    if (isAnswered) {
      delete attempt.providerKey;
      throw error;
    }
    const providers = await listProviders(organizationId).catch(() => []);
    const made = findBegun(providers, attempt, request.scope);
    if (!made) throw error;
    return made.id;
  }
}

const listProviders = async (organizationId: string) =>
  (await apiService.call(LLM_ORGANIZATION.PROVIDERS(organizationId))).providers;

const findBegun = (providers: ProviderRecord[], { providerKey }: Attempt, scope: ModelScope | undefined) =>
  providers.find((one) => one.provider_key === providerKey && one.scope === scope);

async function addModel(organizationId: string, provider_id: string, name: string): Promise<void> {
  const { models } = await apiService.call(LLM_ORGANIZATION.MODELS(organizationId));
  if (models.some((model) => model.provider_id === provider_id && model.name === name)) return;
  await apiService.call(LLM_ORGANIZATION.CREATE_MODEL(organizationId), {
    body: { provider_id, model_name: name, display_name: name },
  });
}
