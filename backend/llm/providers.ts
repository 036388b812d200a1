import { randomUUID } from "node:crypto";
import type { CreateProviderRequest, ModelScope, ProviderRecord } from "#protocol/api/llm.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import type { Connection } from "./connection.ts";
import { llmFailure } from "./failures.ts";
import { usableKeys } from "./keys.ts";
import { mayDo, type MaybeOwned, type Owned } from "./rights.ts";
import { serviceOf } from "./services.ts";

export type ProviderRow = MaybeOwned & ProviderFields;

interface ProviderFields {
  id: string;
  provider_name: string;
  provider_key: string;
  display_name: string;
  base_url: string;
  created_at: string;
}

/** The provider, if this person may do that with it; to others it doesn't exist. */
export function requireProvider(
  backend: Backend,
  userId: string,
  what: "use" | "manage",
  providerId: string,
): ProviderRow {
  const provider = backend.db.get<ProviderRow>`SELECT * FROM llm_providers WHERE id = ${providerId}`;
  if (!provider || !mayDo(backend, userId, "use", provider)) throw failure("NOT_FOUND");
  if (!mayDo(backend, userId, what, provider)) throw failure("PERMISSION_DENIED");
  return provider;
}

/** The providers that somebody may use in an organisation. */
export function providersFor(backend: Backend, userId: string, organizationId: string): ProviderRow[] {
  return backend.db.all<ProviderRow>`SELECT * FROM llm_providers WHERE organization_id = ${organizationId}
    ORDER BY scope, created_at, id`.filter((provider) => mayDo(backend, userId, "use", provider));
}

/** A provider that people have connected themselves, if this person may change it. */
export function requireOwnProvider(
  backend: Backend,
  userId: string,
  providerId: string,
): ProviderFields & Owned {
  const provider = requireProvider(backend, userId, "manage", providerId);
  if (provider.scope === "global") throw failure("PERMISSION_DENIED");
  return provider;
}

export function insertProvider(
  { db, now }: Backend,
  userId: string,
  organizationId: string,
  request: CreateProviderRequest & { scope: ModelScope },
): string {
  const { scope, provider_name, provider_key, display_name, base_url } = request;
  const taken = db.get`SELECT 1 FROM llm_providers WHERE organization_id = ${organizationId} AND scope = ${scope}
    AND provider_key = ${provider_key} AND (scope = 'organization' OR user_id = ${userId})`;
  if (taken) throw llmFailure("PROVIDER_KEY_TAKEN");
  const id = randomUUID();
  db.run`INSERT INTO llm_providers
      (id, organization_id, user_id, scope, provider_name, provider_key, display_name, base_url, created_at)
    VALUES (${id}, ${organizationId}, ${userId}, ${scope}, ${provider_name}, ${provider_key}, ${display_name},
      ${base_url}, ${isoTime(now())})`;
  return id;
}

export function providerRecordOf(backend: Backend, userId: string, provider: ProviderRow): ProviderRecord {
  const { db } = backend;
  const keys = db.all<{ preview: string; is_active: number }>`SELECT preview, is_active FROM llm_keys
    WHERE provider_id = ${provider.id} ORDER BY priority, created_at`;
  const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM llm_models
    WHERE provider_id = ${provider.id}`!;
  const canManage = mayDo(backend, userId, "manage", provider);
  return {
    id: provider.id,
    provider_name: provider.provider_name,
    provider_key: provider.provider_key,
    display_name: provider.display_name,
    base_url: provider.base_url,
    scope: provider.scope,
    protocol: serviceOf(provider).protocol,
    api_key_preview: (canManage && keys[0]?.preview) || null,
    key_count: keys.length,
    model_count: count,
    is_enabled: keys.length === 0 || keys.some(({ is_active }) => is_active),
    can_manage: canManage,
    created_at: provider.created_at,
  };
}

/** How to reach a provider's service with the key that goes first. */
export function connectionTo(backend: Backend, provider: ProviderRow): Connection {
  const [key] = usableKeys(backend, provider.id);
  if (!key && serviceOf(provider).api_key_required) throw llmFailure("API_KEY_REQUIRED");
  const { provider_name, base_url } = provider;
  return { provider_name, base_url, key: key?.secret, allowPrivate: allowsPrivate(backend) };
}

/**
 * Whether model servers on private addresses can be reached: on the person's own machine they can; from anywhere else
 * that would be a hole.
 */
export const allowsPrivate = ({ url }: Pick<Backend, "url">) => isPrivateHost(url());

/**
 * Cleans a service's address as people paste it: with a path of its own or without, or that of one request. Answers
 * nothing for what is no address of the web.
 */
export function cleanAddress(text: string): string | null {
  const address = /^[a-z]+:\/\//i.test(text) ? text : `http://${text}`;
  if (!URL.canParse(address)) return null;
  const { protocol, username, password, origin, pathname } = new URL(address);
  if (!["http:", "https:"].includes(protocol) || username || password) return null;
  return (
    origin + pathname.replace(/\/+$/, "").replace(/\/(chat\/completions|responses|messages|models)$/, "")
  );
}
