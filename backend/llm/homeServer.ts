import type { ModelCapabilities } from "#protocol/api/llm.ts";
import { SECOND } from "../core/time.ts";
import { ask, type Connection } from "./connection.ts";

/** What a model server at home tells of a model. It knows more than the common list has room for. */
export interface HomeModel extends Partial<ModelCapabilities> {
  /** How much the model could read. */
  context_window_tokens?: number | undefined;
  /**
   * How much the model was loaded with, which is often far less than it could read: the server drops the rest without a
   * word.
   */
  held_tokens: number;
  /** Whether the model is loaded; else nobody knows yet with how much it will be. */
  isLoaded: boolean;
}

/** How long servers at home are waited for: they answer at once, or don't know the question. */
const TIMEOUT = 3 * SECOND;
/** What Ollama and LM Studio load a model with on most machines, unless told otherwise. */
const USUAL_TOKENS = 4_096;

/** Asks a server at home for its models; null for one that tells nothing of the kind. */
export async function askHome(connection: Connection, name: string): Promise<HomeModel | null> {
  const root = { ...connection, base_url: new URL(connection.base_url).origin };
  const quietly = <Answer>(path: string, body?: object) =>
    ask<Answer>(root, path, { timeoutMs: TIMEOUT }, body).catch(() => null);

  const [shown, running, listed, props] = await Promise.all([
    quietly<OllamaModel>("/api/show", { model: name }),
    quietly<{ models?: { name?: string; context_length?: number }[] }>("/api/ps"),
    quietly<{ models?: StudioModel[] }>("/api/v1/models"),
    quietly<{ default_generation_settings?: { n_ctx?: number } }>("/props"),
  ]);
  if (shown?.model_info || shown?.capabilities)
    return ofOllama(shown, running?.models?.find((one) => one.name === name)?.context_length);
  const inStudio = listed?.models?.find(({ key }) => key === name);
  if (inStudio) return ofStudio(inStudio);
  const held = props?.default_generation_settings?.n_ctx;
  return held ? { held_tokens: held, isLoaded: true } : null;
}

interface OllamaModel {
  capabilities?: string[];
  /** Lines such as "num_ctx 16384". */
  parameters?: string;
  model_info?: Record<string, unknown>;
}

function ofOllama(
  { capabilities, parameters = "", model_info = {} }: OllamaModel,
  loaded?: number,
): HomeModel {
  const [, set] = /^num_ctx\s+(\d+)/m.exec(parameters) ?? [];
  const [, trained] = Object.entries(model_info).find(([name]) => name.endsWith(".context_length")) ?? [];
  return {
    context_window_tokens: typeof trained === "number" ? trained : undefined,
    held_tokens: loaded ?? (Number(set) || USUAL_TOKENS),
    isLoaded: loaded !== undefined,
    ...(capabilities && {
      supports_vision: capabilities.includes("vision"),
      supports_function_calling: capabilities.includes("tools"),
      supports_reasoning: capabilities.includes("thinking"),
    }),
  };
}

interface StudioModel {
  key?: string;
  max_context_length?: number;
  loaded_instances?: { config?: { context_length?: number } }[];
  capabilities?: { vision?: boolean; trained_for_tool_use?: boolean; reasoning?: object };
}

function ofStudio({ max_context_length, loaded_instances = [], capabilities = {} }: StudioModel): HomeModel {
  const loaded = loaded_instances[0]?.config?.context_length;
  return {
    context_window_tokens: max_context_length,
    held_tokens: loaded ?? USUAL_TOKENS,
    isLoaded: loaded !== undefined,
    supports_vision: capabilities.vision === true,
    // also models without the training try it
    supports_reasoning: capabilities.reasoning !== undefined,
  };
}
