import { GATEWAY_ERROR } from "#protocol/gateway.ts";
import { isRecord } from "#src/bridge/values.ts";
import type { GatewayError, GatewayResult } from "./types.ts";

/** What a failed answer means for the connection: decisions without effects. */

type Failure = Extract<GatewayResult, { ok: false }>;

/** Codes that the client itself gives to whatever waited on a connection that went away. */
const TEARDOWN_CODES = new Set(["WS_CLOSED", "WS_DISCONNECTED", "WS_AUTH_CHANGED", "WS_NOT_CONNECTED"]);

/** The server will not change its mind about these topics by being asked again. */
const DEFINITIVE_SUBSCRIBE_CODES = new Set<string>([
  GATEWAY_ERROR.PERMISSION_DENIED,
  GATEWAY_ERROR.TOO_MANY_TOPICS,
  GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED,
]);

const AUTHENTICATION_CODES = new Set<string>([
  GATEWAY_ERROR.UNAUTHENTICATED,
  GATEWAY_ERROR.TOKEN_EXPIRED,
  GATEWAY_ERROR.SESSION_REVOKED,
  "WS_AUTH_FAILED",
  "WS_NO_AUTH_CONTEXT",
]);

export type AuthRefusal = "organization" | "authentication" | "connection";

/**
 * Why "auth" failed. A time-out or a lost link says nothing about the sign-in: it counts as a failed
 * connection and is tried again.
 */
export function classifyAuthRefusal({ code, message }: GatewayError): AuthRefusal {
  if (isOrganizationAccessDenied({ code, message })) return "organization";
  return code !== undefined && AUTHENTICATION_CODES.has(code) ? "authentication" : "connection";
}

function isOrganizationAccessDenied({ code, message }: GatewayError): boolean {
  return code === GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED || /organi[sz]ation access denied/i.test(message);
}

/** The message waited too long between being built and being read, as over a laptop's sleep. */
export function isStaleTimestamp(result: GatewayResult): boolean {
  if (result.ok || result.error.code !== GATEWAY_ERROR.SCHEMA_INVALID) return false;
  const { details } = result.error;
  return isRecord(details) && details["field"] === "ts";
}

export function isTeardown({ error }: Failure): boolean {
  return TEARDOWN_CODES.has(error.code);
}

export function isDefinitiveRefusal({ error }: Failure): boolean {
  return DEFINITIVE_SUBSCRIBE_CODES.has(error.code);
}

/** What was missed can't be replayed, and would not be at the next connection either. */
export function isLostPlace({ error }: Failure): boolean {
  return error.code === GATEWAY_ERROR.REPLAY_GAP || error.code === GATEWAY_ERROR.CURSOR_INVALID;
}

export function isWorthRetrying(failure: Failure): boolean {
  return !isDefinitiveRefusal(failure) && failure.error.code !== GATEWAY_ERROR.SCHEMA_INVALID;
}

/** The topics that the refusal names, of those that were asked for. */
export function refusedTopics({ error }: Failure, requested: readonly string[]): string[] {
  const named = isRecord(error.details) ? error.details["topics"] : undefined;
  return Array.isArray(named) ? requested.filter((topic) => named.includes(topic)) : [];
}
