import type {
  CreatedProvider,
  CreateProviderRequest,
  ModelScope,
  ProbeResult,
  ServiceErrorCode,
} from "#protocol/api/llm.ts";
import type { Backend } from "../core/backend.ts";
import { SECOND } from "../core/time.ts";
import { chooseModel, choicesFor } from "./choices.ts";
import type { Connection } from "./connection.ts";
import { askForText, offeredModels, type OfferedModel } from "./discovery.ts";
import { llmFailure, serviceFailure } from "./failures.ts";
import { addKey, noteUse, usableKeys } from "./keys.ts";
import { insertOffered, modelRecordOf, modelsFor } from "./models.ts";
import {
  allowsPrivate,
  connectionTo,
  insertProvider,
  type ProviderRow,
  requireOwnProvider,
} from "./providers.ts";
import { ServiceError } from "../core/serviceRequest.ts";
import type { Owned } from "./rights.ts";
import { otherAddressOf, serviceOf } from "./services.ts";

/** Most models that a new service brings: more would bury the pickers; the settings find the others by their name. */
const MAX_DISCOVERED = 20;
/** Names of the smaller siblings, which are a poor first choice for work with tools. */
const SMALL = /mini|nano|lite|flash|small|tiny|haiku|preview|-exp|(^|\D)[0-3](\.\d)?b\b/i;
const WORD_TIMEOUT = 60 * SECOND;

type NewProvider = CreateProviderRequest & { scope: ModelScope };

/**
 * Connects a service. With `discover_models` it is asked first, so that a wrong key or address leaves nothing behind,
 * and then stands there ready to be talked to.
 */
export async function connect(
  backend: Backend,
  userId: string,
  organizationId: string,
  request: NewProvider,
): Promise<CreatedProvider> {
  const { provider_name, base_url, api_key: key } = request;
  const connection: Connection = { provider_name, base_url, key, allowPrivate: allowsPrivate(backend) };
  if (!key && serviceOf(connection).api_key_required) throw llmFailure("API_KEY_REQUIRED");
  const found = request.discover_models
    ? await discover(connection).catch((error) => Promise.reject(failureOf(error)))
    : { base_url, models: [] };
  if (request.discover_models && found.models.length === 0) throw llmFailure("NO_MODELS_FOUND");

  return backend.db.transaction(() => {
    const provider_id = insertProvider(backend, userId, organizationId, {
      ...request,
      base_url: found.base_url,
    });
    if (key) addKey(backend, provider_id, { api_key: key });
    const provider = requireOwnProvider(backend, userId, provider_id);
    const ids = withoutSnapshots(found.models)
      .slice(0, MAX_DISCOVERED)
      .map((offered) => ({ id: insertOffered(backend, provider, offered), offered }));
    const first = pickFirst(ids);
    if (first) chooseWhereNone(backend, userId, provider, first.id);
    const models = modelsFor(backend, userId, organizationId)
      .filter((known) => known.provider.id === provider_id)
      .map((known) => modelRecordOf(backend, known));
    return { provider_id, models };
  });
}

/** Asks at the address that was given, and where the answer speaks for it, also at the one that was probably meant. */
async function discover(connection: Connection): Promise<{ base_url: string; models: OfferedModel[] }> {
  const { base_url } = connection;
  const ask = async (address: string) => ({
    base_url: address,
    models: await offeredModels({ ...connection, base_url: address }),
  });
  const says = (error: unknown, ...codes: ServiceErrorCode[]) =>
    error instanceof ServiceError && codes.includes(error.code);

  // people leave out the path below which a server on their machine speaks
  if (new URL(base_url).pathname === "/")
    return ask(`${base_url}/v1`).catch((error) => {
      if (says(error, "NOT_FOUND", "UNKNOWN")) return ask(base_url);
      throw error;
    });
  return ask(base_url).catch((error) => {
    const elsewhere = otherAddressOf(base_url);
    if (elsewhere && says(error, "AUTH_FAILED")) return ask(elsewhere).catch(() => Promise.reject(error));
    throw error;
  });
}

/** "model-2026-01-01" is what "model" was on that day. */
function withoutSnapshots(models: OfferedModel[]): OfferedModel[] {
  const names = new Set(models.map(({ name }) => name));
  const isSnapshot = (name: string) => {
    const current = name.replace(/-(\d{4}-\d{2}-\d{2}|\d{8}|\d{4})$/, "");
    return current !== name && names.has(current);
  };
  return models.filter(({ name }) => !isSnapshot(name));
}

/** Chooses a model for whoever has none yet, and follows nobody's choice: their first one. */
export function chooseWhereNone(
  backend: Backend,
  userId: string,
  { organization_id, scope }: Owned,
  modelId: string,
): void {
  const usable = new Set(modelsFor(backend, userId, organization_id).map(({ model }) => model.id));
  const chosen = choicesFor(backend, userId, organization_id, usable);
  const isOpen = !chosen.default_model_id && (scope === "organization" || !chosen.user_default_model_id);
  if (isOpen) chooseModel(backend, organization_id, scope === "organization" ? null : userId, modelId);
}

function pickFirst<Model extends { offered: OfferedModel }>(models: Model[]): Model | undefined {
  const able = models.filter(({ offered }) => offered.supports_function_calling);
  return able.find(({ offered }) => !SMALL.test(offered.name)) ?? able[0] ?? models[0];
}

export function failureOf(error: unknown) {
  return error instanceof ServiceError
    ? serviceFailure(error.code, { data: { error: error.message, status_code: error.status } })
    : error;
}

/** Whether a provider works: by its list of models, and if asked also by a word from one of them. */
export async function probe(
  backend: Backend,
  provider: ProviderRow,
  { level, modelName }: { level: number; modelName?: string | undefined },
): Promise<ProbeResult> {
  const started = performance.now();
  const latency = () => performance.now() - started;
  const connection = connectionTo(backend, provider);
  const [key] = usableKeys(backend, provider.id);
  const note = (status: number) => key && noteUse(backend, key.id, { status });
  try {
    const model = modelName ?? firstModelOf(backend, provider);
    // a service without a list may still answer
    if (level > 0 && model) {
      await askForText(connection, model, "Answer with one word: hello", {
        timeoutMs: WORD_TIMEOUT,
      });
      note(200);
    } else await offeredModels(connection);
    return { valid: true, latency_ms: latency() };
  } catch (error) {
    if (!(error instanceof ServiceError)) throw error;
    const { code, message, status } = error;
    if (status) note(status);
    return {
      valid: false,
      latency_ms: latency(),
      error: message,
      error_code: code,
      ...(status !== undefined && { status_code: status }),
    };
  }
}

function firstModelOf({ db }: Backend, provider: ProviderRow): string | undefined {
  return db.get<{ name: string }>`SELECT model_name AS name FROM llm_models WHERE provider_id = ${provider.id}
    ORDER BY rowid LIMIT 1`?.name;
}
