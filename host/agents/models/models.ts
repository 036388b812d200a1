import { Readable } from "node:stream";
import type { ReadableStream as WebStream } from "node:stream/web";
import type { ModelPrice } from "#protocol/agent/credits.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ModelRequestRecord } from "#protocol/agent/modelRequests.ts";
import type { ModelParamOverrides } from "#protocol/agent/operations.ts";
import { USE_HEADER, type UsageScene, type UsePurpose } from "#protocol/api/billing.ts";
import {
  DEFAULT_EFFORT,
  LLM_CATALOG,
  LLM_MODEL,
  type ModelRoute,
  SERVICE_ANSWER_HEADER,
} from "#protocol/api/llm.ts";
import { DEVICE_MODEL_WINDOW, deviceModelName, isDeviceModel } from "#protocol/host/openaiCodex.ts";
import type { PlanAccounts } from "../../auth/planAccounts.ts";
import { errorCode, messageOf } from "../../core/failure.ts";
import type { Log } from "../../core/log.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import { readBy } from "#protocol/agent/size.ts";
import type { ModelCall, Prompt, SessionRef, WebSearch } from "../contracts.ts";
import type { Attachments } from "./attachments.ts";
import { callModel, type CallSettings, PATIENCE } from "./call.ts";
import { asModelFailure, ModelFailure } from "./failures.ts";
import { heldWindow } from "./heldWindow.ts";
import type { ToolWords } from "../tools/result.ts";
import { asPlanRequest } from "./planRequest.ts";
import { hasOwnSearch, searchWeb } from "./searchWeb.ts";
import { type Shortcoming, shortcomingsOf } from "./shortcomings.ts";
import { hasPicture, type Part, refusedPart } from "./spared.ts";

/** A model that a run can ask. */
export interface OpenModel extends ModelCall {
  id: string;
  name: string;
  providerId: string;
  contextWindow: number;
  takesTools: boolean;
  /** The model's price, unless it costs as much as others. */
  price: ModelPrice | undefined;
  /** Searches the web; missing where the model's service has no search. */
  searchWeb?: WebSearch | undefined;
  /** What the model can't do with these messages. */
  shortcomings(messages: readonly StoredMessage[]): Promise<Shortcoming[]>;
}

export interface ModelChoice {
  session: SessionRef;
  runId: string;
  /** For what the model is asked. */
  scene: UsageScene;
  /** The model; left out: the one that the person chose as default. */
  modelId?: string | undefined;
  overrides?: ModelParamOverrides | null | undefined;
  /** Hears of each request as it is sent. */
  note?: ((request: Omit<ModelRequestRecord, "at">) => void) | undefined;
}

interface ModelSettings {
  /** The accounts by which people's own plans answer; missing where there are none. */
  planAccounts?: Pick<PlanAccounts, "send" | "listModels"> | undefined;
  /** What a tool's stored answer says to a model. */
  resultForModel(session: SessionRef, toolName: string, content: string): ToolWords;
  attachments: Pick<Attachments, "pictures" | "needsTools">;
  log: Log;
}

/** The models of an organisation, spoken with through the backend, which adds the keys. */
export function createModels(requests: OwnRequests, settings: ModelSettings) {
  const { attachments } = settings;
  /** What models have refused, by their ids. */
  const refused = new Map<string, Set<Part>>();
  /** The services that have a search, and don't let this account have it. */
  const refusingSearch = new Set<string>();
  return {
    /** Loads what the first run needs, so that it needn't wait. */
    prepare: () => void import("./services.ts").catch(() => undefined),

    async open({ session, runId, scene, modelId, overrides, note }: ModelChoice): Promise<OpenModel> {
      const { userId } = session;
      const id = modelId || (await defaultModel(session));
      const isOnPlan = isDeviceModel(id);
      const [found, { openService }] = await Promise.all([
        isOnPlan ? routeOfPlan(id) : readRoute(userId, id),
        import("./services.ts"),
      ]);
      let route = found;
      const spared = refused.get(id) ?? new Set();
      refused.set(id, spared);
      const { supports_streaming: streams, supports_reasoning: thinks } = found.capabilities;
      const takesTools = () => route.capabilities.supports_function_calling && !spared.has("tools");
      const seesPictures = () => route.capabilities.supports_vision && !spared.has("pictures");
      const effort = thinks ? effortOf(overrides) : undefined;
      const isChosen = Boolean(overrides?.reasoning_effort || overrides?.thinking_mode);
      const verbosity = VERBOSITY[overrides?.performance_profile ?? ""];
      return {
        id,
        name: route.display_name,
        providerId: route.provider_id,
        get contextWindow() {
          return route.context_window_tokens;
        },
        get takesTools() {
          return takesTools();
        },
        price: route.price,
        get searchWeb() {
          return isOnPlan || refusingSearch.has(id) || !hasOwnSearch(route.protocol) ? undefined : search;
        },
        shortcomings: (messages) =>
          shortcomingsOf(
            {
              ...route,
              capabilities: {
                ...route.capabilities,
                supports_function_calling: takesTools(),
                supports_vision: seesPictures(),
              },
            },
            session,
            messages,
            attachments.needsTools,
            isChosen && spared.has("effort"),
          ),

        async *stream(prompt, signal) {
          try {
            for await (const event of ask(prompt, signal)) {
              if (!route.is_window_known) void readWindow();
              if (event.kind === "end") noteHeld(heldWindow(prompt, readBy(event.usage), id));
              yield event;
            }
          } catch (error) {
            const failure = asModelFailure(error);
            noteHeld(failure.windowTokens);
            throw signal.aborted ? error : failure;
          }
        },
      };

      /** Once more without what the service refuses, as often as it names something else. */
      async function* ask(prompt: Prompt, signal: AbortSignal) {
        for (;;) {
          const sent = new Set<Part>();
          let hasBegun = false;
          try {
            const answer = callModel((hear) => speak(prompt, hear), prompt, callSettings(sent), signal);
            for await (const event of answer) {
              hasBegun = true;
              yield event;
            }
            return;
          } catch (error) {
            const failure = asModelFailure(error);
            const part = signal.aborted || hasBegun ? undefined : refusedPart(failure, sent);
            if (!part) throw error;
            settings.log.write("info", "agents", `a model does without: ${part}`, {
              reason: failure.message,
            });
            spared.add(part);
            // its instructions speak of them
            if (part === "tools") throw error;
          }
        }
      }

      async function search(question: string, signal: AbortSignal) {
        try {
          return await searchWeb(
            speak({}, () => undefined),
            route.protocol,
            question,
            signal,
          );
        } catch (error) {
          if (signal.aborted) throw error;
          const failure = asModelFailure(error);
          if (failure.isRefusal) refusingSearch.add(id);
          throw failure;
        }
      }

      function speak({ isForCompaction }: Pick<Prompt, "isForCompaction">, hear: () => void) {
        if (isOnPlan)
          return openService(route.protocol, route.model_name, {
            baseURL: RELAY_ORIGIN,
            fetch: (input, init) => askPlan(userId, input, init, hear),
          });
        const purpose: UsePurpose = {
          organization_id: session.organizationId,
          scene: isForCompaction ? "compact" : scene,
          session_id: session.sessionId,
          run_id: runId,
        };
        return openService(route.protocol, route.model_name, {
          baseURL: `${RELAY_ORIGIN}${LLM_MODEL.RELAY(id)}`,
          fetch: (input, init) => relay(userId, input, init, purpose, hear),
          streams,
        });
      }

      /** Notes in `sent` what the service may refuse. */
      function callSettings(sent: Set<Part>): CallSettings {
        return {
          resultForModel: (name, content) => settings.resultForModel(session, name, content),
          picturesOf: async (messages) =>
            seesPictures() ? attachments.pictures(session, messages) : new Map(),
          ...(verbosity && { verbosity }),
          modelId: id,
          providerId: route.provider_id,
          seesPictures: seesPictures(),
          takesTools: takesTools(),
          takesSystem: !spared.has("system"),
          ...(effort && !spared.has("effort") && { reasoning: effort }),
          maxOutputTokens: roomToWrite(route),
          patience: PATIENCE,
          note(messages, tools) {
            if (messages[0]?.role === "system") sent.add("system");
            if (tools.length > 0) sent.add("tools");
            if (hasPicture(messages)) sent.add("pictures");
            if (effort && !spared.has("effort")) sent.add("effort");
            note?.({
              model: route.display_name,
              tools: tools.map(({ parameters: inputSchema, ...tool }) => ({ ...tool, inputSchema })),
              messages,
            });
          },
        };
      }

      /** Reads how much a model of a server at home holds: it is loaded by now, and tells. */
      async function readWindow() {
        route = { ...route, is_window_known: true };
        const { context_window_tokens } = await readRoute(userId, id).catch(() => route);
        route = { ...route, context_window_tokens };
      }

      /** Notes how much a model holds: the next step goes by it, and so does every later run. */
      function noteHeld(held_tokens: number | null | undefined) {
        if (!held_tokens || held_tokens >= route.context_window_tokens) return;
        route = { ...route, context_window_tokens: held_tokens };
        if (isOnPlan) return;
        requests
          .call(userId, LLM_MODEL.HELD(id), { method: "PUT", body: { held_tokens } })
          .catch((error) =>
            settings.log.write("warn", "agents", `a window is forgotten: ${messageOf(error)}`),
          );
      }
    },
  };

  async function askPlan(
    userId: string,
    input: Parameters<typeof fetch>[0],
    init: RequestInit = {},
    hear: () => void,
  ): Promise<Response> {
    const { pathname } = new URL(input instanceof Request ? input.url : input);
    const body = JSON.stringify(asPlanRequest(JSON.parse(String(init.body))));
    const answer = await settings.planAccounts!.send(userId, pathname, { ...init, body }).catch((error) => {
      if (errorCode(error) !== "SIGNED_OUT") throw error;
      throw new ModelFailure("You are signed out of ChatGPT.", "key");
    });
    const headers = new Headers(answer.headers);
    headers.set(SERVICE_ANSWER_HEADER, "1");
    // it came packed, and is unpacked by now
    headers.delete("content-encoding");
    const heard = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        hear();
        controller.enqueue(piece);
      },
    });
    return new Response(answer.body?.pipeThrough(heard) ?? null, { status: answer.status, headers });
  }

  async function readRoute(userId: string, modelId: string): Promise<ModelRoute> {
    try {
      return await requests.call(userId, LLM_MODEL.ROUTE(modelId), { method: "GET" });
    } catch (error) {
      if (error instanceof BackendRefusal && error.status === 404)
        throw new ModelFailure("This model is gone. Choose another one.", "gone", { reason: "model_gone" });
      throw error instanceof BackendRefusal && error.status < 500
        ? new ModelFailure(error.message, "refused")
        : asModelFailure(error);
    }
  }

  async function defaultModel({ userId, organizationId }: SessionRef): Promise<string> {
    const query = { organization_id: organizationId, use_case: "chat" };
    const catalog = await requests
      .call(userId, LLM_CATALOG.LIST, { method: "GET", query })
      .catch((error) => Promise.reject(asModelFailure(error)));
    const known = catalog.user_default_model_id ?? catalog.default_model_id ?? catalog.models[0]?.id;
    // an automation has nobody who chooses one
    const id = known ?? (await settings.planAccounts?.listModels(userId))?.[0]?.id;
    if (!id) throw new ModelFailure("No model is connected yet.", "gone", { reason: "no_model" });
    return id;
  }

  async function relay(
    userId: string,
    input: Parameters<typeof fetch>[0],
    init: RequestInit = {},
    purpose: UsePurpose,
    hear: () => void,
  ) {
    const { pathname, search } = new URL(input instanceof Request ? input.url : input);
    const answer = await requests.send(userId, pathname + search, {
      method: init.method ?? "POST",
      headers: { ...Object.fromEntries(new Headers(init.headers)), [USE_HEADER]: JSON.stringify(purpose) },
      body: init.body as string,
      // the one who asks has a clock of their own
      timeoutMs: 0,
      ...(init.signal && { signal: init.signal }),
    });
    const headers = new Headers();
    for (const [name, value] of Object.entries(answer.headers)) headers.set(name, String(value));
    answer.body.on("data", hear);
    const body = Readable.toWeb(answer.body) as WebStream as ReadableStream;
    return new Response(body, { status: answer.status, headers });
  }
}

/** The way to a model of the person's plan, whose service tells nothing but its name. */
const routeOfPlan = (id: string): ModelRoute => ({
  protocol: "openai",
  model_name: deviceModelName(id),
  display_name: deviceModelName(id),
  provider_id: "openai-codex",
  context_window_tokens: DEVICE_MODEL_WINDOW,
  is_window_known: true,
  max_output_tokens: null,
  capabilities: {
    supports_streaming: true,
    supports_vision: true,
    supports_function_calling: true,
    supports_reasoning: true,
  },
  is_local: false,
});

/** An address that is never reached: only the path behind it goes to the backend. */
const RELAY_ORIGIN = "http://relay.invalid";

/**
 * What a model reads and writes shares one window, and a quarter of it stays free: some services refuse a request that
 * might come to more. Where the package knows no limit, it would allow no more than a page.
 */
function roomToWrite(route: ModelRoute): number | null {
  const { protocol, model_name: name, max_output_tokens, context_window_tokens: window } = route;
  const most =
    max_output_tokens ?? (protocol === "anthropic" && !name.includes("claude") ? UNKNOWN_OUTPUT : null);
  return most && Math.min(most, Math.floor(window / 4));
}

const UNKNOWN_OUTPUT = 8_192;

const EFFORTS = ["none", "minimal", "low", "medium", "high", "xhigh", "max"] as const;
type Effort = (typeof EFFORTS)[number];
const EFFORT_OF_MODE: Record<string, Effort> = { off: "none", standard: "medium", deep: "high" };

/** What the composer shows, also before anybody has chosen. */
function effortOf(overrides: ModelParamOverrides | null | undefined): Effort {
  const { reasoning_effort: effort, thinking_mode: mode = "" } = overrides ?? {};
  const chosen = EFFORTS.find((known) => known === (effort === "off" ? "none" : effort));
  return chosen ?? EFFORT_OF_MODE[mode] ?? DEFAULT_EFFORT;
}

/**
 * How much a model shall write, as OpenAI calls it; other services aren't asked. What is balanced, they know
 * themselves.
 */
const VERBOSITY: Partial<Record<string, "low" | "high">> = { concise: "low", thorough: "high" };
