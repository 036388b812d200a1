import {
  type CreateProviderRequest,
  LLM_ORGANIZATION,
  type ModelScope,
  type ProviderRecord,
} from "#protocol/api/llm.ts";
import { type ApiError, apiService } from "#src/services/api.ts";
import { errorCodeOf } from "#src/services/failureText.ts";
import { SERVICE_TIMEOUT_MS } from "./probe.ts";
import { suggestProviderKey } from "./providerKey.ts";

export interface ServiceConnection {
  providerName: string;
  displayName: string;
  baseUrl: string;
  /** The address where services of this type usually are. */
  officialBaseUrl: string;
  /** The service's key; none for a server that asks for none. */
  apiKey?: string | undefined;
  scope: ModelScope;
  /** The name of a model, for a service that doesn't tell which ones it has. */
  modelName?: string | undefined;
}

/** What an earlier try may have left on the server: the name under which it would stand there. */
export interface Attempt {
  providerKey?: string;
}

export interface Connected {
  providerId: string;
  /** Whether the service has listed its models for this key at this address; else nobody has heard of it yet. */
  hasAnswered: boolean;
}

/**
 * A failure leaves nothing behind, unless the connection broke off or the model had to be named: the next try with the
 * same `attempt` then goes on from there.
 */
export async function connectVendorProvider(
  organizationId: string,
  connection: ServiceConnection,
  attempt: Attempt,
): Promise<Connected> {
  const { baseUrl, scope, modelName } = connection;
  const providers = await listProviders(organizationId);
  const begun = findBegun(providers, attempt, scope);
  if (begun) {
    // the person may have corrected what they typed
    await apiService.call(LLM_ORGANIZATION.PROVIDER_DETAIL(organizationId, begun.id), {
      method: "PUT",
      body: withKey(connection, { display_name: connection.displayName, base_url: baseUrl }),
    });
  }
  const providerId = begun?.id ?? (await create(organizationId, connection, providers, attempt));
  if (modelName) await addModel(organizationId, providerId, modelName);
  return { providerId, hasAnswered: !begun && !modelName };
}

async function create(
  organizationId: string,
  connection: ServiceConnection,
  providers: ProviderRecord[],
  attempt: Attempt,
): Promise<string> {
  const { providerName, displayName, baseUrl, officialBaseUrl, scope, modelName } = connection;
  const existingKeys = providers.map(({ provider_key }) => provider_key);
  const unanswered = attempt.providerKey;
  attempt.providerKey =
    unanswered ?? suggestProviderKey(providerName, baseUrl, { officialBaseUrl, existingKeys });
  const request: CreateProviderRequest = {
    provider_name: providerName,
    provider_key: attempt.providerKey,
    display_name: displayName,
    base_url: baseUrl,
    scope,
    discover_models: !modelName,
  };
  try {
    const created = await apiService.call(LLM_ORGANIZATION.CREATE_PROVIDER(organizationId), {
      body: withKey(connection, request),
      timeoutMs: SERVICE_TIMEOUT_MS,
    });
    return created.provider_id;
  } catch (error) {
    // it may have come about all the same, or the try before it has meanwhile
    const isOpen = (error as ApiError).status === 0;
    if (isOpen || (unanswered && errorCodeOf(error) === "PROVIDER_KEY_TAKEN")) {
      const made = findBegun(await listProviders(organizationId).catch(() => []), attempt, scope);
      if (made) return made.id;
    }
    if (!isOpen) delete attempt.providerKey;
    throw error;
  }
}

const withKey = <Body extends object>({ apiKey }: ServiceConnection, body: Body) => ({
  ...body,
  ...(apiKey && { api_key: apiKey }),
});

const listProviders = async (organizationId: string) =>
  (await apiService.call(LLM_ORGANIZATION.PROVIDERS(organizationId))).providers;

const findBegun = (providers: ProviderRecord[], { providerKey }: Attempt, scope: ModelScope) =>
  providers.find((one) => one.provider_key === providerKey && one.scope === scope);

async function addModel(organizationId: string, provider_id: string, name: string): Promise<void> {
  const { models } = await apiService.call(LLM_ORGANIZATION.MODELS(organizationId));
  if (models.some((model) => model.provider_id === provider_id && model.name === name)) return;
  await apiService.call(LLM_ORGANIZATION.CREATE_MODEL(organizationId), {
    body: { provider_id, model_name: name, display_name: name },
  });
}
