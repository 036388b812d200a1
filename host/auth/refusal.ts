import type { RefreshFailureDetail } from "#protocol/host/auth.ts";
import { HostFailure } from "../core/failure.ts";

/** Why a session was not renewed, and whether trying again later may help. */
export function refusal(errorCode: string, message: string, isTransient: boolean) {
  return new HostFailure(errorCode, message, { errorCode, isTransient } satisfies RefreshFailureDetail);
}
