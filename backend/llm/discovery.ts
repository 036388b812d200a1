/*
 * Asks a service which models it has and brings the differing lists into one form, and also gets
 * single short answers from a model. A list is filtered for chat models, and each entry is read by
 * `readListed`. At a private address, models whose window the list leaves out are then looked up
 * with the home server's own questions. Whatever window is still unknown comes from the service's
 * defaults. Short answers go through the same connection and carry token figures, estimated where
 * the service gives none.
 */
import type { ModelCapabilities } from "#protocol/api/llm.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import type { Figures } from "../billing/use.ts";
import { SECOND } from "../core/time.ts";
import { ask, type Connection } from "./connection.ts";
import { estimateRead, readFigures, tokensOf } from "./figures.ts";
import { askHome } from "./homeServer.ts";
import { LANGUAGES } from "./languages.ts";
import { ServiceError } from "../core/serviceRequest.ts";
import { serviceOf } from "./services.ts";

export interface OfferedModel extends ModelCapabilities {
  name: string;
  display_name: string;
  /** How much the model can read. */
  context_window_tokens: number;
  /** How much of that the model's server holds, where the two differ. */
  held_tokens: number | null;
  /**
   * Null where the list names no limit.
   */
  max_output_tokens: number | null;
  /** When the model was released, as far as the service tells. */
  created: number;
}

const TIMEOUT = 20 * SECOND;
/** Names of models that make something else than answers. */
const NOT_FOR_CHAT =
  /embed|rerank|whisper|transcri|(^|[-/])tts|speech|audio|realtime|moderation|dall-e|image|sora|veo|imagen|video|-ocr|guard|babbage|davinci|aqa|turbo-instruct|-search-|deep-research/i;

/** The chat models that a service offers, the newest first; fails with a `ServiceError`. */
export async function offeredModels(connection: Connection): Promise<OfferedModel[]> {
  const service = serviceOf(connection);
  const { modelsPath } = LANGUAGES[service.protocol];
  const answer = await ask<{ data?: ListedModel[]; models?: ListedModel[] }>(connection, modelsPath, {
    timeoutMs: TIMEOUT,
  });
  // The list comes bare, under `data` or under `models`, depending on the service.
  const listed = Array.isArray(answer) ? (answer as ListedModel[]) : (answer.data ?? answer.models);
  if (!Array.isArray(listed)) throw new ServiceError("UNKNOWN", "The service doesn’t list its models.", 200);

  const models = listed.filter(isForChat).map((model) => readListed(model, service));
  const isLocal = isPrivateHost(connection.base_url);
  // The models are asked about side by side, and `Promise.all` keeps their order. One that the
  // server tells nothing of comes back as it was.
  const whole = isLocal
    ? await Promise.all(models.map((model) => completeAtHome(connection, model)))
    : models;
  // `told` is dropped here, so that callers see only the final window. Models without a date have
  // `created` 0 and go last.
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
  limits: { timeoutMs: number; maxTokens?: number | undefined; signal?: AbortSignal },
): Promise<{ text: string; figures: Figures }> {
  const language = LANGUAGES[serviceOf(connection).protocol];
  // Not each language heeds `maxTokens`: the compatible one and Google's send no limit.
  const { path, body } = language.ask(model, prompt, limits.maxTokens);
  const answer = await ask<never>(connection, path, limits, body);
  const text = language.readText(answer);
  // An empty text passes; this catches an answer in the compatible form without content.
  if (typeof text !== "string") throw new ServiceError("UNKNOWN", "The answer holds no text.", 200);
  const told = readFigures(answer);
  // Counted before the thoughts are cut off below, as the model wrote those too: 33 bytes make 10
  // tokens, 34 make 11.
  const guess = { read: estimateRead(prompt), cached: 0, written: tokensOf(Buffer.byteLength(text)) };
  return {
    // what some models think aloud
    text: text.replace(/^\s*<think>.*?<\/think>/s, "").trim(),
    figures: { ...(told ?? guess), isEstimated: !told },
  };
}

/** What the lists of the various services say of a model, each in its own words. */
interface ListedModel {
  id?: string;
  name?: string;
  display_name?: string;
  displayName?: string;
  /**
   * In seconds, unlike `created_at`, which is a date in words.
   */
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
  max_output_tokens?: number;
  /**
   * Counts as the limit of an answer only for Anthropic's protocol.
   */
  max_tokens?: number;
  top_provider?: { context_length?: number | null; max_completion_tokens?: number | null };
  supportedGenerationMethods?: string[];
  thinking?: boolean;
  supports_reasoning?: boolean;
  /**
   * Only its presence matters: anything truthy here means that the model can reason.
   */
  effort?: unknown;
  supports_image_in?: boolean;
  input_modalities?: string[];
  architecture?: { input_modalities?: string[]; output_modalities?: string[] };
  supported_parameters?: string[];
  capabilities?: Record<string, boolean | { supported?: boolean }>;
}

/**
 * A model as its list describes it. `told` stays undefined until a window is known, so that a
 * default isn't mistaken for something the service said.
 */
type ReadModel = Omit<OfferedModel, "context_window_tokens"> & { told: number | undefined };

/**
 * What a list leaves out never speaks against a model; only a missing name, an explicit statement
 * or a telling name does. "text-embedding-3-small" falls to the pattern's "embed".
 */
function isForChat(model: ListedModel): boolean {
  const methods = model.supportedGenerationMethods;
  const makes = model.architecture?.output_modalities;
  const name = nameOf(model);
  if (!name || (methods && !methods.includes("generateContent")) || (makes && !makes.includes("text")))
    return false;
  return model.capabilities?.completion_chat !== false && !NOT_FOR_CHAT.test(name);
}

/**
 * Google's "models/" is cut off because the request path puts it in front again.
 */
const nameOf = ({ id, name = "" }: ListedModel) => id ?? name.replace(/^models\//, "");

/**
 * Needs no more than an `id`: abilities then follow from the service's defaults and the name, and
 * `told` is undefined. In each chain the first source that says something wins, and a plain "no"
 * counts as saying something. Calling functions is assumed unless denied.
 */
export function readListed(model: ListedModel, service: ReturnType<typeof serviceOf>): ReadModel {
  const name = nameOf(model);
  const { supported_parameters: parameters, architecture, capabilities = {} } = model;
  // `Date.parse` gives milliseconds, hence the division. A date it can't read gives NaN, which
  // becomes 0 below, as NaN would upset the sorting by age.
  const released = model.created ?? (model.created_at ? Date.parse(model.created_at) / SECOND : 0);
  return {
    name,
    display_name: model.display_name ?? model.displayName ?? (model.id && model.name ? model.name : name),
    held_tokens: null,
    told: positive(
      model.top_provider?.context_length,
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
        model.max_output_tokens,
        // elsewhere it means the window
        service.protocol === "anthropic" && model.max_tokens,
        model.top_provider?.max_completion_tokens,
      ) ?? null,
    created: Number.isFinite(released) ? released : 0,
    supports_streaming: true,
    supports_vision:
      (architecture?.input_modalities ?? model.input_modalities)?.includes("image") ??
      model.supports_image_in ??
      isAble(capabilities.vision) ??
      isAble(capabilities.image_input) ??
      service.supports_vision ??
      false,
    supports_function_calling: parameters?.includes("tools") ?? capabilities.function_calling !== false,
    supports_reasoning:
      parameters?.includes("reasoning") ??
      model.thinking ??
      model.supports_reasoning ??
      isAble(capabilities.thinking) ??
      (Boolean(model.effort) || service.thinking?.test(name) === true),
  };
}

/** Some say yes or no, others more than that. */
const isAble = (ability: boolean | { supported?: boolean } | undefined) =>
  typeof ability === "object" ? ability.supported : ability;

/**
 * The first usable number, not the largest: null, 0, 8192, 32768 gives 8192. Undefined if there is
 * none.
 */
const positive = (...values: unknown[]) =>
  values.find((value): value is number => typeof value === "number" && value > 0);

async function completeAtHome(connection: Connection, model: ReadModel): Promise<ReadModel> {
  // A window from the list settles it: the server isn't asked, and `held_tokens` stays null.
  if (model.told) return model;
  const home = await askHome(connection, model.name);
  if (!home) return model;
  // A server that names only what it holds, say 8192, gets that as its window too. `isLoaded` is
  // taken out so that it doesn't end up in the model.
  const { held_tokens, context_window_tokens: told = held_tokens, isLoaded: _, ...abilities } = home;
  // Abilities come last, so the server's word replaces what the list suggested; those it doesn't
  // mention stay.
  return { ...model, told, held_tokens, ...abilities };
}
