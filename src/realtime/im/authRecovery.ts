import { apiService, requestForcedLogout } from "#src/services/api.ts";
import { setIMStatus } from "../imStatus.ts";
import { logTelemetry } from "../telemetry.ts";
import { RENEWAL_RETRY_MS } from "./constants.ts";
import { log } from "./log.ts";

interface PausedConnection {
  /** Keeps the client from trying again with the refused token. */
  pause(): void;
  /** Connects with the fresh token. */
  resume(): void;
}

export interface AuthRecovery {
  start(): void;
  /** Has a waiting recovery go on at once. True when one is under way, which connects by itself. */
  hurry(): boolean;
  end(): void;
}

/**
 * The server refuses the token: renews it, and signs out only when the credentials are worth nothing any more.
 * While they can't be renewed, because the way to the backend is down for example, it goes on trying.
 */
export function createAuthRecovery({ pause, resume }: PausedConnection): AuthRecovery {
  let isRunning = false;
  let renewedAt = -Infinity;
  let wait: ReturnType<typeof setTimeout> | undefined;

  async function renew(): Promise<void> {
    wait = undefined;
    const token = await apiService.tryRefreshTokens();
    if (!isRunning) return;
    if (token) {
      isRunning = false;
      renewedAt = Date.now();
      setIMStatus({ isSignInExpired: false });
      resume();
    } else if (apiService.authToken) {
      setIMStatus({ isSignInExpired: true });
      wait = setTimeout(renew, RENEWAL_RETRY_MS);
    } else {
      log.error("token refresh failed after auth failure, requiring logout");
      requestForcedLogout("centrifugo_auth_failed");
    }
  }

  return {
    start() {
      if (isRunning) return;
      isRunning = true;
      logTelemetry("centrifugo", "auth_failure", { code: "auth_failed" });
      log.warn("auth failed, attempting token refresh before logout");
      pause();
      // a server that refuses even a fresh token must not be asked without end
      const isFresh = Date.now() - renewedAt < RENEWAL_RETRY_MS;
      if (isFresh) wait = setTimeout(renew, RENEWAL_RETRY_MS);
      else void renew();
    },
    hurry() {
      if (wait !== undefined) {
        clearTimeout(wait);
        void renew();
      }
      return isRunning;
    },
    end() {
      isRunning = false;
      clearTimeout(wait);
    },
  };
}
