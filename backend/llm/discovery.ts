import type { ModelCapabilities } from "#protocol/api/llm.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import { SECOND } from "../core/time.ts";
import { LANGUAGES } from "./languages.ts";
import { askService, ServiceError } from "./serviceRequest.ts";
import { serviceOf, UNKNOWN_CONTEXT_WINDOW } from "./services.ts";

export interface Connection {
  provider_name: string;
  base_url: string;
  /** None for servers that ask for none. */
  key?: string | undefined;
  allowPrivate: boolean;
}

export interface OfferedModel extends ModelCapabilities {
  name: string;
  display_name: string;
  context_window_tokens: number;
  max_output_tokens: number | null;
  /** Of its release, as far as the service tells. */
  created: number;
}

const TIMEOUT = 20 * SECOND;
/** Local servers answer these at once or don't know them. */
const LOCAL_TIMEOUT = 3 * SECOND;
/** Names of models that make something else than answers. */
const NOT_FOR_CHAT =
  /embed|rerank|whisper|transcri|(^|[-/])tts|speech|audio|realtime|moderation|dall-e|image|sora|veo|imagen|video|-ocr|guard|babbage|davinci|aqa|turbo-instruct|-search-|deep-research/i;

/** The chat models that a service offers, the newest first; fails with a `ServiceError`. */
export async function offeredModels(connection: Connection): Promise<OfferedModel[]> {
  const service = serviceOf(connection);
  const { modelsPath } = LANGUAGES[service.protocol];
  const answer = await ask<{ data?: ListedModel[]; models?: ListedModel[] }>(connection, modelsPath, TIMEOUT);
  const listed = Array.isArray(answer) ? (answer as ListedModel[]) : (answer.data ?? answer.models);
  if (!Array.isArray(listed)) throw new ServiceError("UNKNOWN", "The service doesn’t list its models.", 200);

  const models = listed.filter(isForChat).map((model) => readListed(model, service));
  const isLocal = isPrivateHost(connection.base_url);
  const whole = isLocal ? await Promise.all(models.map((model) => completeLocal(connection, model))) : models;
  return whole
    .map(({ told, ...model }) => ({
      ...model,
      context_window_tokens: told ?? service.context_window_tokens,
    }))
    .sort((a, b) => b.created - a.created);
}

/** One short answer of a model; fails with a `ServiceError`. */
export async function askForText(
  connection: Connection,
  model: string,
  prompt: string,
  timeoutMs: number,
): Promise<string> {
  const language = LANGUAGES[serviceOf(connection).protocol];
  const { path, body } = language.ask(model, prompt);
  const answer = await ask<never>(connection, path, timeoutMs, body);
  const text = language.readText(answer);
  if (typeof text !== "string") throw new ServiceError("UNKNOWN", "The answer holds no text.", 200);
  // what some models think aloud
  return text.replace(/^\s*<think>.*?<\/think>/s, "").trim();
}

function ask<Answer>(
  connection: Connection,
  path: string,
  timeoutMs: number,
  body?: object,
): Promise<Answer> {
  const { base_url, key, allowPrivate } = connection;
  const { authorize } = LANGUAGES[serviceOf(connection).protocol];
  return askService<Answer>(
    {
      url: base_url + path,
      method: body ? "POST" : "GET",
      headers: { ...(key && authorize(key)), ...(body && { "content-type": "application/json" }) },
      ...(body && { body: JSON.stringify(body) }),
      allowPrivate,
    },
    timeoutMs,
  );
}

/** What the lists of the various services say of a model, each in its own words. */
interface ListedModel {
  id?: string;
  name?: string;
  display_name?: string;
  displayName?: string;
  created?: number;
  created_at?: string;
  type?: string;
  context_length?: number;
  context_window?: number;
  max_context_length?: number;
  max_model_len?: number;
  max_input_tokens?: number;
  inputTokenLimit?: number;
  outputTokenLimit?: number;
  max_completion_tokens?: number;
  top_provider?: { max_completion_tokens?: number | null };
  supportedGenerationMethods?: string[];
  thinking?: boolean;
  architecture?: { input_modalities?: string[]; output_modalities?: string[] };
  supported_parameters?: string[];
  capabilities?: Record<string, unknown>;
}

type ReadModel = Omit<OfferedModel, "context_window_tokens"> & { told: number | undefined };

function isForChat(model: ListedModel): boolean {
  const methods = model.supportedGenerationMethods;
  const makes = model.architecture?.output_modalities;
  const name = nameOf(model);
  if (!name || (methods && !methods.includes("generateContent")) || (makes && !makes.includes("text")))
    return false;
  return model.capabilities?.completion_chat !== false && !NOT_FOR_CHAT.test(name);
}

const nameOf = ({ id, name = "" }: ListedModel) => id ?? name.replace(/^models\//, "");

function readListed(model: ListedModel, service: { supports_vision?: boolean }): ReadModel {
  const name = nameOf(model);
  const { supported_parameters: parameters, architecture, capabilities = {} } = model;
  const released = model.created ?? (model.created_at ? Date.parse(model.created_at) / SECOND : 0);
  return {
    name,
    display_name: model.display_name ?? model.displayName ?? (model.id && model.name ? model.name : name),
    told: positive(
      model.max_model_len,
      model.context_length,
      model.context_window,
      model.max_context_length,
      model.max_input_tokens,
      model.inputTokenLimit,
    ),
    max_output_tokens:
      positive(
        model.outputTokenLimit,
        model.max_completion_tokens,
        model.top_provider?.max_completion_tokens,
      ) ?? null,
    created: Number.isFinite(released) ? released : 0,
    supports_streaming: true,
    supports_vision:
      architecture?.input_modalities?.includes("image") ??
      (typeof capabilities.vision === "boolean" ? capabilities.vision : (service.supports_vision ?? false)),
    supports_function_calling: parameters?.includes("tools") ?? capabilities.function_calling !== false,
    supports_reasoning: parameters?.includes("reasoning") ?? false,
  };
}

const positive = (...values: unknown[]) =>
  values.find((value): value is number => typeof value === "number" && value > 0);

/** Servers on one's own machine tell more where their own tools look for it. */
async function completeLocal(connection: Connection, model: ReadModel): Promise<ReadModel> {
  if (model.told) return model;
  const root = { ...connection, base_url: new URL(connection.base_url).origin };
  const quietly = <Answer>(path: string, body?: object) =>
    ask<Answer>(root, path, LOCAL_TIMEOUT, body).catch(() => undefined);

  const shown = await quietly<OllamaModel>("/api/show", { model: model.name });
  if (shown?.model_info || shown?.capabilities) return withOllama(model, shown);
  const props = await quietly<{ default_generation_settings?: { n_ctx?: number } }>("/props");
  return { ...model, told: positive(props?.default_generation_settings?.n_ctx) };
}

interface OllamaModel {
  capabilities?: string[];
  /** Lines such as "num_ctx 16384". */
  parameters?: string;
  model_info?: Record<string, unknown>;
}

/** It loads a model with a small window unless told otherwise, however much the model could hold. */
function withOllama(
  model: ReadModel,
  { capabilities, parameters = "", model_info = {} }: OllamaModel,
): ReadModel {
  const [, set] = /^num_ctx\s+(\d+)/m.exec(parameters) ?? [];
  const [, trained] = Object.entries(model_info).find(([name]) => name.endsWith(".context_length")) ?? [];
  const can = (what: string, otherwise: boolean) => capabilities?.includes(what) ?? otherwise;
  return {
    ...model,
    told: set ? Number(set) : Math.min(positive(trained) ?? UNKNOWN_CONTEXT_WINDOW, UNKNOWN_CONTEXT_WINDOW),
    supports_vision: can("vision", model.supports_vision),
    supports_function_calling: can("tools", model.supports_function_calling),
  };
}
