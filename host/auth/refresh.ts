import { AUTH, type LoginResult, type RefreshRequest } from "#protocol/api/auth.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { messageOf } from "../core/failure.ts";
import type { SendRequest } from "../requests/client.ts";
import { readBody } from "../requests/body.ts";
import { refusal } from "./refusal.ts";
import type { Credentials } from "./credentials.ts";

export type RefreshSession = (refreshToken: string) => Promise<Credentials>;

/** Statuses with which the backend says that the refresh token no longer counts. */
const FINAL_STATUSES = [400, 401, 403];

/**
 * Exchanges the refresh token. Only the backend's own clear word ends a session; whatever else goes wrong is
 * marked as passing, so that nobody is signed out by a bad network.
 */
export function createRefreshSession(
  send: SendRequest,
  apiBaseUrl: string,
  headers: () => Record<string, string>,
): RefreshSession {
  return async (refreshToken) => {
    const { status, envelope } = await post(refreshToken);
    const result = envelope.data;
    if (status < 300 && envelope.success && result?.access_token) {
      return {
        accessToken: result.access_token,
        refreshToken: result.refresh_token || refreshToken,
        user: result.user ? { ...result.user } : null,
      };
    }
    const isFinal = FINAL_STATUSES.includes(status) && envelope.success === false;
    const code = status === 429 ? "RATE_LIMITED" : (envelope.code ?? `HTTP_${status}`);
    throw refusal(code, envelope.message ?? `The session was not renewed (HTTP ${status}).`, !isFinal);
  };

  async function post(refreshToken: string) {
    try {
      const answer = await send({
        url: apiBaseUrl + AUTH.REFRESH,
        method: "POST",
        headers: { ...headers(), "content-type": "application/json", accept: "application/json" },
        body: JSON.stringify({ refresh_token: refreshToken } satisfies RefreshRequest),
      });
      const data = await readBody(answer);
      const isEnvelope = typeof data === "object" && data !== null && "success" in data;
      return {
        status: answer.status,
        envelope: (isEnvelope ? data : {}) as Partial<ApiEnvelope<LoginResult>>,
      };
    } catch (error) {
      throw refusal("NETWORK_ERROR", messageOf(error), true);
    }
  }
}
