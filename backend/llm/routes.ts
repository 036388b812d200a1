import type { Context } from "hono";
import { z } from "zod";
import {
  type FoundModel,
  LLM_CATALOG,
  LLM_EVENT,
  LLM_MODEL,
  LLM_ORGANIZATION,
  LLM_SEARCH_MODELS,
  LLM_VALIDATE,
} from "#protocol/api/llm.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import { SMALLEST_WINDOW } from "#machine/serviceRefusal.ts";
import { costOf, requireUse } from "../billing/use.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { admit, requireRole } from "../organizations/rights.ts";
import { choicesFor, chooseForSubagents, chooseModel } from "./choices.ts";
import { chooseWhereNone, connect, failureOf, probe } from "./connect.ts";
import { offeredModels } from "./discovery.ts";
import { followTerms } from "./everybodysModels.ts";
import { llmFailure } from "./failures.ts";
import { askHome } from "./homeServer.ts";
import { addKey, changeKey, listKeys, replaceFirstKey } from "./keys.ts";
import {
  catalogModelOf,
  insertModel,
  modelRecordOf,
  modelsFor,
  noteHeld,
  requireModel,
  routeOf,
  updateModel,
} from "./models.ts";
import {
  cleanAddress,
  connectionTo,
  providerRecordOf,
  type ProviderRow,
  providersFor,
  requireOwnProvider,
  requireProvider,
} from "./providers.ts";
import { relay } from "./relay.ts";
import { mayDo, type MaybeOwned } from "./rights.ts";
import { LLM_MIGRATIONS } from "./schema.ts";
import { describeServices } from "./services.ts";

const MAX_FOUND = 50;

const text = z.string().trim().min(1).max(200);
const address = z
  .string()
  .trim()
  .max(2048)
  .transform((value, context) => {
    const clean = cleanAddress(value);
    if (clean === null) context.addIssue({ code: "custom", message: "no address of the web" });
    return clean ?? "";
  });
/** Blank fields are left out by some forms and sent empty by others. */
const apiKey = z
  .string()
  .trim()
  .max(10_000)
  // a header can't hold anything else
  .regex(/^[\x21-\x7e]*$/)
  .optional()
  .transform((value) => value || undefined);
const modelFields = {
  model_name: text,
  display_name: text,
  context_window_tokens: z.number().int().min(1).max(100_000_000).optional(),
  capabilities_config: z.record(z.string().max(100), z.unknown()).optional(),
};
const fixed = z.object({ mode: z.literal("fixed"), model_id: z.string() });

const requests = {
  catalog: z.object({ organization_id: z.string().optional() }),
  precheck: z.object({ organization_id: z.string(), model_id: z.string(), estimated_tokens: z.number() }),
  createProvider: z.object({
    provider_name: text,
    provider_key: z
      .string()
      .trim()
      .regex(/^[a-z0-9][a-z0-9._-]{0,63}$/i),
    display_name: text,
    base_url: address,
    api_key: apiKey,
    scope: z.enum(["organization", "user"]).default("user"),
    discover_models: z.boolean().optional(),
  }),
  updateProvider: z.object({
    display_name: text.optional(),
    base_url: address.optional(),
    api_key: apiKey,
  }),
  probe: z.object({ level: z.coerce.number().int().min(0).max(1).default(0), model_name: text.optional() }),
  createKey: z.object({
    api_key: apiKey,
    label: z.string().trim().max(100).optional(),
    priority: z.number().int().min(0).max(1000).optional(),
  }),
  updateKey: z.object({
    is_active: z.boolean().optional(),
    label: text.optional(),
    priority: z.number().int().min(0).max(1000).optional(),
  }),
  createModel: z.object({ provider_id: z.string(), ...modelFields }),
  updateModel: z.object(modelFields).partial(),
  defaultModel: z.object({ model_id: z.string() }),
  userDefaultModel: z.object({ model_id: z.string().nullable() }),
  subagentModel: z.union([fixed, z.object({ mode: z.literal("inherit") })]),
  userSubagentModel: z.union([fixed, z.object({ mode: z.enum(["inherit", "inherit_main"]) })]),
  held: z.object({ held_tokens: z.number().int().min(SMALLEST_WINDOW).max(100_000_000) }),
  validate: z.object({
    provider_name: z.string(),
    organization_id: z.string().optional(),
    provider_key: z.string().optional(),
  }),
  search: z.object({
    keyword: z.string().trim().default(""),
    organization_id: z.string().optional(),
    provider_id: z.string().optional(),
  }),
};

/** The model services that people connect: their keys stay here, and what the host asks of a model passes through. */
export const llm: BackendPart = (backend) => {
  const { api, db, sessions } = backend;
  db.migrate("llm", LLM_MIGRATIONS);
  followTerms(backend);

  api.get(LLM_CATALOG.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const [own = ""] = sessions.organizationsOf(userId);
    const { organization_id: organizationId = own } = readQuery(c, requests.catalog);
    requireRole(backend, organizationId, userId);
    const known = modelsFor(backend, userId, organizationId);
    const choices = choicesFor(backend, userId, organizationId, idsOf(known));
    const defaultId = choices.default_model_id;
    return answer<typeof LLM_CATALOG.LIST>(c, {
      models: known
        .filter((one) => modelRecordOf(backend, one).is_ready)
        .map((one) => catalogModelOf(backend, one, defaultId)),
      providers: describeServices(),
      default_model_name: known.find(({ model }) => model.id === defaultId)?.model.model_name ?? null,
      default_model_id: defaultId,
      user_default_model_id: choices.user_default_model_id,
    });
  });

  api.post(LLM_CATALOG.BILLING_PRECHECK, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, model_id, estimated_tokens } = await readBody(c, requests.precheck);
    requireRole(backend, organization_id, userId);
    const known = requireModel(backend, userId, "use", model_id);
    const about = { organization_id, scene: "main_chat" as const };
    const use = { userId, ...known, about, reads: () => estimated_tokens };
    requireUse(backend, use);
    const estimated_cost = costOf(backend, use, { read: estimated_tokens, cached: 0, written: 0 });
    return answer<typeof LLM_CATALOG.BILLING_PRECHECK>(c, { allowed: true, estimated_cost });
  });

  // ---- For the host

  api.get(route(LLM_MODEL.ROUTE, "modelId"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const modelId = pathId(c, "modelId");
    const { model, provider } = requireModel(backend, userId, "use", modelId);
    // its server may have loaded it anew since the last time
    const home = isPrivateHost(provider.base_url)
      ? await askHome(connectionTo(backend, provider), model.model_name)
      : null;
    const isNews = home && (home.isLoaded || model.held_tokens === null);
    if (isNews && noteHeld(backend, model, home.held_tokens)) announce(provider);
    const known = requireModel(backend, userId, "use", modelId);
    return answer<typeof LLM_MODEL.ROUTE>(c, routeOf(backend, known, home?.isLoaded ?? true));
  });

  api.put(route(LLM_MODEL.HELD, "modelId"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { held_tokens } = await readBody(c, requests.held);
    const { model, provider } = requireModel(backend, userId, "use", pathId(c, "modelId"));
    // nobody narrows down what others use elsewhere
    const isShared = provider.scope === "global";
    const isNews = !isShared && held_tokens < (model.held_tokens ?? Infinity);
    if (isNews && noteHeld(backend, model, held_tokens)) announce(provider);
    return answer<typeof LLM_MODEL.HELD>(c);
  });

  api.all(`${route(LLM_MODEL.RELAY, "modelId")}/:path{.+}`, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const known = requireModel(backend, userId, "use", pathId(c, "modelId"));
    return relay(backend, c, userId, known, `/${pathId(c, "path")}`);
  });

  // ---- Providers and their keys

  api.get(route(LLM_ORGANIZATION.PROVIDERS, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const providers = providersFor(backend, userId, id).map((one) => providerRecordOf(backend, userId, one));
    return answer<typeof LLM_ORGANIZATION.PROVIDERS>(c, { providers });
  });

  api.post(route(LLM_ORGANIZATION.CREATE_PROVIDER, "id"), async (c) => {
    const { id, userId } = admit(backend, c);
    const request = await readBody(c, requests.createProvider);
    const owned = { organization_id: id, user_id: userId, scope: request.scope };
    if (!mayDo(backend, userId, "manage", owned)) throw failure("PERMISSION_DENIED");
    const created = await connect(backend, userId, id, request);
    announce(owned);
    return answer<typeof LLM_ORGANIZATION.CREATE_PROVIDER>(c, created);
  });

  api.put(route(LLM_ORGANIZATION.PROVIDER_DETAIL, "id", "providerId"), async (c) => {
    const request = await readBody(c, requests.updateProvider);
    const { provider } = admitTo(c, "manage");
    db.transaction(() => updateProvider(provider, request));
    announce(provider);
    return answer<typeof LLM_ORGANIZATION.PROVIDER_DETAIL>(c);
  });

  api.delete(route(LLM_ORGANIZATION.DELETE_PROVIDER, "id", "providerId"), (c) => {
    const { provider } = admitTo(c, "manage");
    db.run`DELETE FROM llm_providers WHERE id = ${provider.id}`;
    announce(provider);
    return answer<typeof LLM_ORGANIZATION.DELETE_PROVIDER>(c);
  });

  api.post(route(LLM_ORGANIZATION.PROVIDER_PROBE, "id", "providerId"), async (c) => {
    const { level, model_name: modelName } = readQuery(c, requests.probe);
    const { provider } = admitTo(c, "use");
    return answer<typeof LLM_ORGANIZATION.PROVIDER_PROBE>(
      c,
      await probe(backend, provider, { level, modelName }),
    );
  });

  api.get(route(LLM_ORGANIZATION.PROVIDER_KEYS, "id", "providerId"), (c) => {
    const { provider } = admitTo(c, "manage");
    return answer<typeof LLM_ORGANIZATION.PROVIDER_KEYS>(c, listKeys(backend, provider.id));
  });

  api.post(route(LLM_ORGANIZATION.CREATE_KEY, "id", "providerId"), async (c) => {
    const { api_key, ...request } = await readBody(c, requests.createKey);
    const { provider } = admitTo(c, "manage");
    if (!api_key) throw llmFailure("API_KEY_REQUIRED");
    const keyId = addKey(backend, provider.id, { api_key, ...request });
    announce(provider);
    return answer<typeof LLM_ORGANIZATION.CREATE_KEY>(c, keyOf(provider.id, keyId));
  });

  api.put(route(LLM_ORGANIZATION.PROVIDER_KEY_DETAIL, "id", "providerId", "keyId"), async (c) => {
    const request = await readBody(c, requests.updateKey);
    const { provider } = admitTo(c, "manage");
    changeKey(backend, provider.id, pathId(c, "keyId"), request);
    announce(provider);
    return answer<typeof LLM_ORGANIZATION.PROVIDER_KEY_DETAIL>(c, keyOf(provider.id, pathId(c, "keyId")));
  });

  api.delete(route(LLM_ORGANIZATION.DELETE_KEY, "id", "providerId", "keyId"), (c) => {
    const { provider } = admitTo(c, "manage");
    db.run`DELETE FROM llm_keys WHERE id = ${pathId(c, "keyId")} AND provider_id = ${provider.id}`;
    announce(provider);
    return answer<typeof LLM_ORGANIZATION.DELETE_KEY>(c);
  });

  api.post(LLM_VALIDATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { provider_name, organization_id = "", provider_key } = readQuery(c, requests.validate);
    const provider = providersFor(backend, userId, organization_id)
      .toReversed() // the person's own go before the organisation's
      .find((one) =>
        provider_key ? one.provider_key === provider_key : one.provider_name === provider_name,
      );
    if (!provider) throw failure("NOT_FOUND");
    const { valid, error: message } = await probe(backend, provider, { level: 0 });
    return answer<typeof LLM_VALIDATE>(c, { valid, ...(message && { message }) });
  });

  // ---- Models, and which of them are chosen

  api.get(route(LLM_ORGANIZATION.MODELS, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const known = modelsFor(backend, userId, id);
    return answer<typeof LLM_ORGANIZATION.MODELS>(c, {
      models: known.map((one) => modelRecordOf(backend, one)),
      ...choicesFor(backend, userId, id, idsOf(known)),
    });
  });

  api.post(route(LLM_ORGANIZATION.CREATE_MODEL, "id"), async (c) => {
    const { id, userId } = admit(backend, c);
    const request = await readBody(c, requests.createModel);
    const provider = requireOwnProvider(backend, userId, request.provider_id);
    if (provider.organization_id !== id) throw failure("NOT_FOUND");
    const modelId = insertModel(backend, provider, request);
    chooseWhereNone(backend, userId, provider, modelId);
    announce(provider);
    const known = requireModel(backend, userId, "use", modelId);
    return answer<typeof LLM_ORGANIZATION.CREATE_MODEL>(c, modelRecordOf(backend, known));
  });

  api.put(route(LLM_ORGANIZATION.MODEL_DETAIL, "id", "modelId"), async (c) => {
    const { userId } = admit(backend, c);
    const changes = await readBody(c, requests.updateModel);
    const { model, provider } = requireModel(backend, userId, "manage", pathId(c, "modelId"));
    updateModel(backend, model, changes);
    announce(provider);
    const known = requireModel(backend, userId, "use", model.id);
    return answer<typeof LLM_ORGANIZATION.MODEL_DETAIL>(c, modelRecordOf(backend, known));
  });

  api.delete(route(LLM_ORGANIZATION.DELETE_MODEL, "id", "modelId"), (c) => {
    const { userId } = admit(backend, c);
    const { model, provider } = requireModel(backend, userId, "manage", pathId(c, "modelId"));
    db.run`DELETE FROM llm_models WHERE id = ${model.id}`;
    announce(provider);
    return answer<typeof LLM_ORGANIZATION.DELETE_MODEL>(c);
  });

  api.put(route(LLM_ORGANIZATION.DEFAULT_MODEL, "id"), async (c) => {
    const { model_id } = await readBody(c, requests.defaultModel);
    const { id, userId } = admit(backend, c, "admin");
    requireShared(userId, id, model_id);
    chooseModel(backend, id, null, model_id);
    announce({ organization_id: id, user_id: userId, scope: "organization" });
    return answer<typeof LLM_ORGANIZATION.DEFAULT_MODEL>(c);
  });

  api.put(route(LLM_ORGANIZATION.USER_DEFAULT_MODEL, "id"), async (c) => {
    const { model_id } = await readBody(c, requests.userDefaultModel);
    const { id, userId } = admit(backend, c);
    if (model_id) requireUsable(userId, id, model_id);
    chooseModel(backend, id, userId, model_id);
    announce({ organization_id: id, user_id: userId, scope: "user" });
    return answer<typeof LLM_ORGANIZATION.USER_DEFAULT_MODEL>(c);
  });

  api.put(route(LLM_ORGANIZATION.SUBAGENT_MODEL, "id"), async (c) => {
    const policy = await readBody(c, requests.subagentModel);
    const { id, userId } = admit(backend, c, "admin");
    if (policy.mode === "fixed") requireShared(userId, id, policy.model_id);
    chooseForSubagents(backend, id, null, policy);
    announce({ organization_id: id, user_id: userId, scope: "organization" });
    return answer<typeof LLM_ORGANIZATION.SUBAGENT_MODEL>(c);
  });

  api.put(route(LLM_ORGANIZATION.USER_SUBAGENT_MODEL, "id"), async (c) => {
    const policy = await readBody(c, requests.userSubagentModel);
    const { id, userId } = admit(backend, c);
    if (policy.mode === "fixed") requireUsable(userId, id, policy.model_id);
    chooseForSubagents(backend, id, userId, policy);
    announce({ organization_id: id, user_id: userId, scope: "user" });
    return answer<typeof LLM_ORGANIZATION.USER_SUBAGENT_MODEL>(c);
  });

  api.get(LLM_SEARCH_MODELS, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { keyword, organization_id = "", provider_id } = readQuery(c, requests.search);
    const providers = provider_id
      ? [requireProvider(backend, userId, "use", provider_id)]
      : providersFor(backend, userId, organization_id);
    const found = await Promise.all(providers.map((provider) => search(provider, keyword.toLowerCase())));
    return answer<typeof LLM_SEARCH_MODELS>(c, { models: found.flat().slice(0, MAX_FOUND) });
  });

  /** What is a person's own concerns nobody else. Whoever isn't there to hear it loads the models when they come. */
  function announce({ organization_id, user_id, scope }: MaybeOwned) {
    if (scope === "global") return;
    backend.events.publish({
      type: LLM_EVENT.CHANGED,
      payload: { organization_id },
      audience: scope === "organization" ? { organizationId: organization_id } : { userId: user_id },
      organizationId: organization_id,
      isPassing: true,
    });
  }

  /** The provider of the path, if the sender may do that with it. */
  function admitTo(c: Context, what: "use" | "manage") {
    const { id, userId } = admit(backend, c);
    const provider = requireProvider(backend, userId, what, pathId(c, "providerId"));
    if (provider.organization_id !== id) throw failure("NOT_FOUND");
    return { userId, provider };
  }

  /**
   * A stored key never goes to another server than the one it was given for: otherwise whoever may change the address
   * could read it there.
   */
  function updateProvider(provider: ProviderRow, request: z.infer<typeof requests.updateProvider>) {
    const { display_name, base_url } = { ...provider, ...request };
    const hasMoved = new URL(base_url).origin !== new URL(provider.base_url).origin;
    const hasKeys = db.get`SELECT 1 FROM llm_keys WHERE provider_id = ${provider.id}`;
    if (hasMoved && hasKeys && !request.api_key) throw llmFailure("API_KEY_FOR_NEW_ADDRESS");
    if (hasMoved) db.run`DELETE FROM llm_keys WHERE provider_id = ${provider.id}`;
    db.run`UPDATE llm_providers SET display_name = ${display_name}, base_url = ${base_url}
      WHERE id = ${provider.id}`;
    if (request.api_key) replaceFirstKey(backend, provider.id, request.api_key);
  }

  const keyOf = (providerId: string, keyId: string) =>
    listKeys(backend, providerId).find((key) => key.id === keyId)!;

  function requireUsable(userId: string, organizationId: string, modelId: string): ProviderRow {
    const { provider } = requireModel(backend, userId, "use", modelId);
    if (provider.scope !== "global" && provider.organization_id !== organizationId)
      throw failure("NOT_FOUND");
    return provider;
  }

  /** Refuses what not everybody can use, where it shall hold for everybody. */
  function requireShared(userId: string, organizationId: string, modelId: string) {
    if (requireUsable(userId, organizationId, modelId).scope === "user")
      throw llmFailure("NOT_FOR_ORGANIZATION");
  }

  async function search(provider: ProviderRow, keyword: string): Promise<FoundModel[]> {
    const offered = await offeredModels(connectionTo(backend, provider)).catch((error: unknown) => {
      throw failureOf(error);
    });
    const added = db.all<{ name: string }>`SELECT model_name AS name FROM llm_models
      WHERE provider_id = ${provider.id}`.map(({ name }) => name);
    return offered
      .filter(({ name, display_name }) => `${name} ${display_name}`.toLowerCase().includes(keyword))
      .map((model) => ({
        name: model.name,
        display_name: model.display_name,
        provider_id: provider.id,
        provider_name: provider.provider_name,
        max_tokens: model.context_window_tokens,
        supports_streaming: model.supports_streaming,
        supports_vision: model.supports_vision,
        supports_function_calling: model.supports_function_calling,
        supports_reasoning: model.supports_reasoning,
        is_added: added.includes(model.name),
      }));
  }
};

const idsOf = (known: { model: { id: string } }[]) => new Set(known.map(({ model }) => model.id));
