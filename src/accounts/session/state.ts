import type { StoreApi } from "zustand";
import type {
  AccountUser,
  CodeAnswer,
  CodeLoginRequest,
  ForgotPasswordRequest,
  LoginRequest,
  RegisterRequest,
  ResetPasswordRequest,
  SendCodeRequest,
  UpdateProfileRequest,
} from "#protocol/api/auth.ts";
import type { LogoutReason } from "#src/services/api.ts";

/** "restoring" until it is known whether the last user is still signed in. */
type AuthPhase = "restoring" | "authenticated" | "unauthenticated";

export interface AuthValues {
  authPhase: AuthPhase;
  user: AccountUser | null;
  /** Copies of the tokens, which the host keeps. */
  accessToken: string | null;
  refreshToken: string | null;
  /** Whether a sign-in or a change of the profile is under way. */
  isLoading: boolean;
  /** What the forms and the profile show of the last failure. */
  error: string | null;
  /** Why the last session ended; nothing after a sign-in. */
  logoutReason: LogoutReason | null;
}

/** Ways to sign in. Each records its failure in `error` and fails with it. */
export interface SignInActions {
  login(request: LoginRequest): Promise<void>;
  loginWithVerificationCode(request: CodeLoginRequest): Promise<void>;
  /** Signs the new user in. */
  register(request: RegisterRequest): Promise<void>;
  sendVerificationCode(request: SendCodeRequest): Promise<CodeAnswer>;
  forgotPassword(request: ForgotPasswordRequest): Promise<CodeAnswer>;
  /** The new password then opens the account as always. */
  resetPassword(request: ResetPasswordRequest): Promise<void>;
  setError(error: string | null): void;
}

export interface SessionActions {
  /** Ends the session here, in the other windows and on the server, and forgets everything of the user's. */
  logout(reason?: LogoutReason): Promise<void>;
  /** Renews the token. Fails when there is no new one; signs out when there can't be one. */
  refreshAuthToken(): Promise<void>;
  updateProfile(fields: UpdateProfileRequest): Promise<void>;
  /** The user has changed their profile, perhaps on another device. Never fails. */
  followProfile(revision: number): Promise<void>;
  /** Signs the last user in again. Never fails. */
  loadAuthFromStorage(): Promise<void>;
}

export type AuthState = AuthValues & SignInActions & SessionActions;

/** What the actions work on. */
export type AuthStore = Pick<StoreApi<AuthState>, "getState" | "setState">;

export const SIGNED_OUT = {
  authPhase: "unauthenticated",
  user: null,
  accessToken: null,
  refreshToken: null,
} as const satisfies Partial<AuthValues>;
