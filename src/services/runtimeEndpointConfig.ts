import type { TextKey } from "#src/locales/textKey.ts";
import { buildEnvironment } from "./buildEnvironment.ts";
import i18n from "./i18n.ts";
import { createLogger } from "./log.ts";

/** Where the backend is: found once, checked, and then the same for every request. */

export interface RuntimeEndpointConfig {
  /** The address of the backend's API; ends in "/api". */
  apiBaseUrl: string;
  /** The API base without its "/api". */
  apiOrigin: string;
  wsBaseUrl: string;
  /** The address for links that people send each other. Absent when none is set that others could open. */
  publicWebBaseUrl?: string;
}

type KeyTable = Readonly<Record<string, string | undefined>>;

/** The keys of each value, the one that counts first in front. */
const KEYS = {
  api: ["NORVANE_API_BASE_URL", "BUILD_API_BASE_URL"],
  ws: ["NORVANE_WS_BASE_URL", "BUILD_WS_BASE_URL"],
  publicWeb: ["NORVANE_PUBLIC_WEB_BASE_URL", "BUILD_PUBLIC_WEB_BASE_URL"],
} as const;

const log = createLogger("norvane-config");
let keyTable: KeyTable | undefined;
let resolved: RuntimeEndpointConfig | undefined;

/** A given key table is remembered and answers before the environment. */
export function getRuntimeConfig(table?: KeyTable): RuntimeEndpointConfig {
  if (table) {
    keyTable = table;
    resolved = undefined;
  }
  resolved ??= resolveConfig();
  return resolved;
}

/** Joins a path to the API base; a leading "/api" of the path is the one that the base ends in. */
export function joinApiUrl(base: string, path: string): string {
  const rest = path.replace(/^\/api(?=\/|$)/, "");
  return rest === "" || rest.startsWith("/") ? base + rest : `${base}/${rest}`;
}

export function withoutTrailingSlashes(url: string): string {
  return url.trim().replace(/\/+$/, "");
}

export function isValidInvitationToken(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9_-]{16,64}$/.test(value);
}

export function buildInviteUrl(publicWebBase: string | undefined, token: string): string | undefined {
  if (!publicWebBase) return undefined;
  const base = checkPublicBase(publicWebBase);
  const trimmed = token.trim();
  if (!isValidInvitationToken(trimmed)) throw new Error("Invalid invitation token");
  return `${base}/invite/${encodeURIComponent(trimmed)}`;
}

function resolveConfig(): RuntimeEndpointConfig {
  const apiBaseUrl = resolveApiBase();
  const apiOrigin = apiBaseUrl.slice(0, -"/api".length) || apiBaseUrl;
  const publicWebBaseUrl = resolvePublicBase();
  return {
    apiBaseUrl,
    apiOrigin,
    wsBaseUrl: firstUsable(KEYS.ws) ?? apiOrigin.replace(/^http(s?):\/\//, "ws$1://"),
    ...(publicWebBaseUrl && { publicWebBaseUrl }),
  };
}

function resolveApiBase(): string {
  const [firstKey, secondKey] = KEYS.api;
  const [first, second] = KEYS.api.map((key) => withoutTrailingSlashes(lookUp(key) ?? ""));
  if (first && second && first !== second)
    throw configError(
      "common:errors.apiBaseUrlConflict",
      "{{firstKey}}（{{first}}）与 {{secondKey}}（{{second}}）不一致",
      {
        firstKey,
        first,
        secondKey,
        second,
      },
    );
  const base = first || second;
  if (!base)
    throw configError("common:errors.apiBaseUrlMissing", "缺少后端地址：{{keys}}", {
      keys: KEYS.api.join(", "),
    });
  checkUrl("API_BASE_URL", base);
  if (!base.endsWith("/api"))
    throw configError("common:errors.apiBaseUrlMustEndWithApi", "后端地址必须以 /api 结尾：{{value}}", {
      value: base,
    });
  return base;
}

/** An address that others could not open is only worth a warning: the rest works without it. */
function resolvePublicBase(): string | undefined {
  const base = firstUsable(KEYS.publicWeb);
  try {
    return base && checkPublicBase(base);
  } catch (error) {
    log.warn(`Ignoring invalid public invite web base URL: ${(error as Error).message}`);
  }
}

function firstUsable(keys: readonly string[]): string | undefined {
  for (const key of keys) {
    const value = lookUp(key);
    if (value) return checkUrl(key, withoutTrailingSlashes(value));
  }
}

/** A key that the table has counts even when it is empty: so a value of the environment can be switched off. */
function lookUp(key: string): string | undefined {
  if (keyTable && Object.hasOwn(keyTable, key)) return keyTable[key];
  return processEnvironment()[key] || (buildEnvironment as KeyTable)[key];
}

/** The settings from the process. Pages have none; tests and scripts do. */
function processEnvironment(): KeyTable {
  return (globalThis as { process?: { env?: KeyTable } }).process?.env ?? {};
}

function checkUrl(name: string, value: string): string {
  if (URL.canParse(value)) return value;
  throw configError("common:errors.invalidUrl", "{{name}} 不是有效的网址：{{value}}", { name, value });
}

function configError(key: TextKey, defaultValue: string, values: Record<string, unknown>): Error {
  return new Error(i18n.t(key, { defaultValue, ...values }));
}

/** Links go to other people, so they must be safe on the way, or stay within the house. */
function checkPublicBase(given: string): string {
  const base = withoutTrailingSlashes(given);
  if (!URL.canParse(base)) throw new Error(`Invalid public invite web base URL: ${given}`);
  const { protocol, hostname } = new URL(base);
  if (protocol === "https:" || (protocol === "http:" && isLocalOrPrivateHost(hostname))) return base;
  throw new Error("Public invite links must use HTTPS web URLs outside localhost or a private LAN");
}

/** Whether a host is this computer itself; its addresses lead nowhere from another one. */
export const isLoopbackHost = (host: string): boolean =>
  ["localhost", "127.0.0.1", "::1", "[::1]"].includes(host) || host.endsWith(".localhost");

function isLocalOrPrivateHost(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/^\[/, "").replace(/\]$/, "").replace(/%.*$/, "");
  if (isLoopbackHost(host)) return true;

  const parts = host.split(".");
  if (parts.length === 4 && parts.every(isByte)) return isPrivateIpv4(parts.map(Number));
  if (!host.includes(":")) return false;
  const start = Number.parseInt(host.split(":", 1)[0] || "0", 16);
  const isUniqueLocal = (start & 0xfe00) === 0xfc00;
  const isLinkLocal = (start & 0xffc0) === 0xfe80;
  return isUniqueLocal || isLinkLocal;
}

const isByte = (part: string): boolean => /^\d{1,3}$/.test(part) && Number(part) <= 255;

function isPrivateIpv4([a = 0, b = 0]: number[]): boolean {
  return (
    a === 10 || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168) || (a === 169 && b === 254)
  );
}
