/*
 * Ties the account error codes to an HTTP status and a text in Chinese and English, and yields the
 * function that builds the failures which the code and account routes throw.
 */
import type { AuthErrorCode } from "#protocol/api/auth.ts";
import { failuresOf, type CommonCode } from "../core/failure.ts";

/**
 * Exclude leaves out the codes that are common to the whole backend. A placeholder such as
 * {minutes} is filled from the values given with the failure, so the names must match in both
 * languages and at the caller.
 */
export const accountFailure = failuresOf<Exclude<AuthErrorCode, CommonCode>>({
  INVALID_CREDENTIALS: { status: 400, zh: "账号或密码错误", en: "Wrong account or password." },
  INVALID_CODE: { status: 400, zh: "验证码错误", en: "That code isn’t right." },
  CODE_EXPIRED: {
    status: 400,
    zh: "验证码已过期，请重新获取",
    en: "This code has expired. Request a new one.",
  },
  TOO_MANY_ATTEMPTS: {
    status: 400,
    zh: "验证码错误次数过多，请重新获取",
    en: "Too many wrong codes. Request a new one.",
  },
  TOO_MANY_PASSWORDS: {
    status: 429,
    zh: "密码错误次数过多，请 {minutes} 分钟后再试，或使用验证码登录",
    en: "Too many wrong passwords. Try again in {minutes} minutes, or sign in with a code.",
  },
  // the registration form recognises these two texts
  ACCOUNT_EXISTS: {
    status: 409,
    zh: "该邮箱/手机号已被注册",
    en: "This email/phone is already registered.",
  },
  WEAK_PASSWORD: {
    status: 400,
    zh: "密码至少需要8个字符，包含大写字母、小写字母、数字、特殊字符中的至少3种，且不能包含空格或中日韩文字",
    en: "Use at least 8 characters with 3 of: upper case, lower case, digits, symbols; no spaces or CJK characters.",
  },
  USERNAME_TAKEN: { status: 409, zh: "该用户名已被使用", en: "This username is already taken." },
});
