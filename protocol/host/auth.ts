import type { Unsubscribe } from "./envelope.ts";

/** The signed-in user as the backend returns it; the host keeps it beside the tokens. */
export interface StoredUser {
  id: string;
  nickname?: string;
  username?: string;
  avatar?: string;
  [field: string]: unknown;
}

export interface SaveResult {
  success: boolean;
  error?: string;
  /** Whether the account opened in a separate test window instead of this one. */
  redirected?: boolean;
}

/** `detail` of a failed `refreshAccessToken`. The host always says whether trying again later may help. */
export interface RefreshFailureDetail {
  errorCode: string;
  isTransient: boolean;
}

/** Why a session ended. */
export type LogoutReason =
  | "manual"
  | "token_expired"
  | "session_revoked"
  | "token_refresh_failed"
  | "centrifugo_auth_failed"
  | "ws_auth_failed"
  | "organization_removed_from_all";

/** What every window of the account learns when another one changes the stored credentials. */
export type AuthChange =
  | { kind: "signed-in"; user: StoredUser | null; accessToken: string; refreshToken: string }
  | { kind: "refreshed"; user: StoredUser | null; accessToken: string; refreshToken: string }
  | { kind: "signed-out"; reason: LogoutReason };

export interface AuthOperations {
  /**
   * Keeps a session. Without `remember` it stays as it was begun. One that isn't remembered is kept in memory, and ends
   * with the host.
   */
  save(
    accessToken: string,
    refreshToken: string,
    user: StoredUser | null,
    options?: { remember: boolean },
  ): Promise<SaveResult>;
  /** Gives a session back after the host was started anew: the window's counts again where none was kept on disk. */
  giveBack(accessToken: string, refreshToken: string, user: StoredUser | null): Promise<{ success: boolean }>;
  load(): Promise<{ accessToken: string; refreshToken: string; user: StoredUser | null } | null>;
  get(): Promise<{ refreshToken: string; userInfo: StoredUser | null }>;
  getAccessToken(): Promise<{ success: boolean; token: string | null }>;
  /**
   * Renews the token, once at a time for all windows; fails with `RefreshFailureDetail`. Whoever names the token that
   * no longer serves gets its successor when there is one already.
   */
  refreshAccessToken(failedAccessToken?: string | null): Promise<{ accessToken: string }>;
  isTokenExpiringSoon(minutes: number): Promise<{ success: boolean; isExpiring: boolean }>;
  /**
   * Ends the session. With the access token of the one that ends, a sign-in that came since is left alone. The other
   * windows hear the reason, by default "manual".
   */
  clear(endedAccessToken?: string | null, reason?: LogoutReason): Promise<{ success: boolean }>;
  onChanged(listener: (change: AuthChange) => void): Unsubscribe;
}
