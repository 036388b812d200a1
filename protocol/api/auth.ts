/** Signing in, and the signed-in user's own account. */
export const AUTH = {
  LOGIN: "/auth/login",
  LOGIN_WITH_CODE: "/auth/login/code",
  SEND_CODE: "/auth/code",
  REGISTER: "/auth/register",
  FORGOT_PASSWORD: "/auth/password/forgot",
  RESET_PASSWORD: "/auth/password/reset",
  REFRESH: "/auth/refresh",
  LOGOUT: "/auth/logout",
  PROFILE: "/auth/profile",
  LANGUAGE: "/auth/language",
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

export interface LoginResult {
  access_token: string;
  refresh_token: string;
  user: AccountUser;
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

/** Reasons of failure that the pages tell apart. */
export type AuthErrorCode =
  | "INVALID_CREDENTIALS"
  | "INVALID_CODE"
  | "CODE_EXPIRED"
  | "TOO_MANY_ATTEMPTS"
  | "ACCOUNT_EXISTS"
  | "WEAK_PASSWORD"
  | "TOKEN_EXPIRED"
  | "SESSION_REVOKED"
  | "VALIDATION_ERROR"
  | "RATE_LIMITED";
