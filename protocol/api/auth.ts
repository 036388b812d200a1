import type { ProfileRecord } from "./organization.ts";

import { get, patch, post, put } from "./path.ts";

/** Signing in, and the signed-in user's own account. */
export const AUTH = {
  LOGIN: post<LoginResult, LoginRequest>`/auth/login`,
  LOGIN_WITH_CODE: post<LoginResult, CodeLoginRequest>`/auth/login/code`,
  SEND_CODE: post<CodeAnswer | null, SendCodeRequest>`/auth/code`,
  REGISTER: post<LoginResult, RegisterRequest>`/auth/register`,
  FORGOT_PASSWORD: post<CodeAnswer | null, ForgotPasswordRequest>`/auth/password/forgot`,
  RESET_PASSWORD: post<LoginResult, ResetPasswordRequest>`/auth/password/reset`,
  REFRESH: post<LoginResult, RefreshRequest>`/auth/refresh`,
  LOGOUT: post`/auth/logout`,
  PROFILE: get<AccountUser>`/auth/profile`,
  UPDATE_PROFILE: patch<AccountUser, UpdateProfileRequest>`/auth/profile`,
  LANGUAGE: get<LanguagePreference>`/auth/language`,
  SET_LANGUAGE: put<LanguagePreference, LanguagePreference>`/auth/language`,
  UI_SETTINGS: get<UiSettings>`/auth/ui-settings`,
  /** Saves settings, and answers what holds now: one that was changed later elsewhere stays. */
  SAVE_UI_SETTINGS: put<UiSettings, UiSettings>`/auth/ui-settings`,
} as const;

export interface AccountUser {
  id: string;
  username: string;
  nickname: string;
  email?: string;
  phone?: string;
  avatar: string;
  /** Rises with every new picture, so that its address changes. */
  avatar_version: number;
  /** Rises with every change of the profile. */
  revision: number;
  created_at: string;
}

/** What every way of signing in, registering, resetting the password and refreshing answers. */
export interface LoginResult {
  /** The token to sign in with, a JWT; its `exp` claim says until when it counts. */
  access_token: string;
  /** Good for one refresh, which answers its successor; until that one is used, a lost answer can be asked for again. */
  refresh_token: string;
  user: AccountUser;
  /** Whether the code that was sent in has opened the account as well. */
  is_new_account?: boolean;
}

export interface LoginRequest {
  username: string;
  password: string;
  remember_me: boolean;
}

export interface CodeLoginRequest {
  username: string;
  verification_code: string;
  remember_me: boolean;
  /** The one sent when the code was asked for; a code only works together with it. */
  challenge_key: string;
}

export interface SendCodeRequest {
  username: string;
  code_type: "login" | "register";
  challenge_key?: string;
}

/** A server may have something to say about the code it has sent. */
export interface CodeAnswer {
  message?: string;
}

export type RegisterRequest = { password: string; verification_code: string } & (
  | { email: string }
  | { phone: string }
);

export interface ResetPasswordRequest {
  username: string;
  verification_code: string;
  new_password: string;
}

export interface RefreshRequest {
  refresh_token: string;
}

export interface ForgotPasswordRequest {
  username: string;
}

/** Changes of a person's profile. Absent fields stay as they are. */
export interface UpdateProfileRequest {
  nickname?: string;
  username?: string;
  avatar?: string;
}

/** Somebody changed their profile: everyone who shares an organisation with them hears of it, once for each. */
export const PROFILE_UPDATED_EVENT = "im.user.profile.updated";

/** Tells that somebody's profile has changed, with the name that they carry in this organisation. */
export interface ProfileUpdatedPayload extends ProfileRecord {
  organization_id: string;
}

/** How the person wants the windows to look, on all devices. */
export interface UiSettings {
  settings: Record<string, UiSetting>;
}

export interface UiSetting {
  value: unknown;
  /** When the person chose the setting, in milliseconds. */
  updatedAt: number;
}

export interface LanguagePreference {
  /** A UI language, "system" to follow the desktop, or null when nothing was ever chosen. */
  language: string | null;
}

/**
 * Reasons of failure that the pages tell apart. Status 401 comes only with the last two and says that the
 * token sent no longer counts; wrong passwords and codes are 400, so that nobody tries a refresh for them.
 */
export type AuthErrorCode =
  | "INVALID_CREDENTIALS"
  | "INVALID_CODE"
  | "CODE_EXPIRED"
  /** One sign-in code was tried too often: a new one helps. */
  | "TOO_MANY_ATTEMPTS"
  /** Too many passwords were tried: for now a code alone opens the account. */
  | "TOO_MANY_PASSWORDS"
  | "ACCOUNT_EXISTS"
  | "WEAK_PASSWORD"
  | "USERNAME_TAKEN"
  | "VALIDATION_ERROR"
  | "RATE_LIMITED"
  | "TOKEN_EXPIRED"
  | "SESSION_REVOKED";
