import { randomUUID } from "node:crypto";
import type {
  CreateProviderKeyRequest,
  ProviderKeyRecord,
  UpdateProviderKeyRequest,
} from "#protocol/api/llm.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { MINUTE, isoTime } from "../core/time.ts";

type Storage = Pick<Backend, "db" | "now" | "secrets">;

const PURPOSE = "keys of model services";
/** What a switched-off key is told to wait for: somebody who switches it on. */
const UNTIL_SWITCHED_ON = "9999-12-31T23:59:59.999Z";
/**
 * How long a key rests after a refusal; one that names a time holds longer than a mistyped key is worth trying again.
 */
const REST_AFTER_REFUSAL = 5 * MINUTE;
const REST_AFTER_TOO_MANY = MINUTE;

interface KeyRow extends Omit<ProviderKeyRecord, "api_key_preview" | "disabled_until"> {
  preview: string;
  is_active: number;
  encrypted: string;
}

export interface UsableKey {
  id: string;
  secret: string;
}

export function addKey(
  { db, now, secrets }: Storage,
  providerId: string,
  { api_key, label, priority = 0 }: CreateProviderKeyRequest,
): string {
  const id = randomUUID();
  const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM llm_keys
    WHERE provider_id = ${providerId}`!;
  db.run`INSERT INTO llm_keys (id, provider_id, label, encrypted, preview, priority, created_at)
    VALUES (${id}, ${providerId}, ${label || `Key ${count + 1}`}, ${secrets.encrypt(PURPOSE, api_key)},
      ${maskKey(api_key)}, ${priority}, ${isoTime(now())})`;
  return id;
}

/** Puts another secret in the place of the key that goes first. */
export function replaceFirstKey(storage: Storage, providerId: string, api_key: string): void {
  const { db, secrets } = storage;
  const first = db.get<{ id: string }>`SELECT id FROM llm_keys WHERE provider_id = ${providerId}
    ORDER BY priority, created_at LIMIT 1`;
  if (!first) return void addKey(storage, providerId, { api_key });
  db.run`UPDATE llm_keys SET encrypted = ${secrets.encrypt(PURPOSE, api_key)}, preview = ${maskKey(api_key)},
    is_active = 1, cooldown_until = NULL, last_error = NULL WHERE id = ${first.id}`;
}

export function listKeys({ db, now }: Pick<Backend, "db" | "now">, providerId: string): ProviderKeyRecord[] {
  return db.all<KeyRow>`SELECT * FROM llm_keys WHERE provider_id = ${providerId}
    ORDER BY priority, created_at`.map((row) => ({
    id: row.id,
    label: row.label,
    api_key_preview: row.preview,
    priority: row.priority,
    disabled_until: row.is_active ? null : UNTIL_SWITCHED_ON,
    cooldown_until: row.cooldown_until && row.cooldown_until > isoTime(now()) ? row.cooldown_until : null,
    total_requests: row.total_requests,
    error_count: row.error_count,
    last_error: row.last_error,
  }));
}

export function changeKey(
  { db }: Pick<Backend, "db">,
  providerId: string,
  keyId: string,
  { is_active, label, priority }: UpdateProviderKeyRequest,
): void {
  const changed = db.run`UPDATE llm_keys SET label = coalesce(${label ?? null}, label),
      priority = coalesce(${priority ?? null}, priority),
      is_active = coalesce(${is_active === undefined ? null : Number(is_active)}, is_active)
    WHERE id = ${keyId} AND provider_id = ${providerId}`;
  if (!changed) throw failure("NOT_FOUND");
}

/**
 * The keys to try, in this order. One that the service refused a moment ago comes last, but it comes: the person may
 * have put the matter right, and then waits for nothing.
 */
export function usableKeys({ db, now, secrets }: Storage, providerId: string): UsableKey[] {
  const time = isoTime(now());
  return db.all<KeyRow>`SELECT * FROM llm_keys WHERE provider_id = ${providerId} AND is_active = 1
    ORDER BY max(coalesce(cooldown_until, ''), ${time}), priority, created_at`.flatMap(
    ({ id, encrypted }) => {
      const secret = secrets.decrypt(PURPOSE, encrypted);
      return secret === null ? [] : [{ id, secret }];
    },
  );
}

/** Counts a request, and lets the key rest when the service refused it. */
export function noteUse(
  { db, now }: Pick<Backend, "db" | "now">,
  keyId: string,
  { status, retryAfterMs = 0 }: { status: number; retryAfterMs?: number },
): void {
  const isRefused = refusesKey(status);
  const rest = Math.max(retryAfterMs, status === 429 ? REST_AFTER_TOO_MANY : REST_AFTER_REFUSAL);
  const until = isRefused ? isoTime(now() + rest) : null;
  const isError = status >= 400;
  db.run`UPDATE llm_keys SET total_requests = total_requests + 1, error_count = error_count + ${Number(isError)},
    cooldown_until = ${until}, last_error = ${isError ? `HTTP ${status}` : null} WHERE id = ${keyId}`;
}

/** Whether a service refuses the key: then another one may fare better. */
export const refusesKey = (status: number) => [401, 402, 403, 429].includes(status);

/** A key of which one sees enough to know one's own apart, and no more. */
function maskKey(key: string): string {
  return key.length < 12 ? "••••" : `${key.slice(0, 3)}••••${key.slice(-4)}`;
}
