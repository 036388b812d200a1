/*
 * Wraps an error as a failed `GatewayResult`, so that local failures have the shape callers check
 * through `ok`.
 */
import type { GatewayError, GatewayResult } from "./types.ts";

export function failure(requestId: string, error: GatewayError & { code: string }): GatewayResult {
  return { ok: false, type: "error", requestId, error };
}

export function notReadyResult(): GatewayResult {
  return failure("", { code: "WS_CLIENT_NOT_READY", message: "gateway is not ready" });
}
