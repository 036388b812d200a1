import type { TextKey } from "#src/locales/textKey.ts";

/** Input filters, checks and messages that the sign-in, registration and password forms share. */

const PHONE_DIGITS = 11;
const CODE_DIGITS = 6;

const filterPhoneDigits = (text: string): string => digitsOf(tidyPhoneNumber(text)).slice(0, PHONE_DIGITS);

export const filterCodeDigits = (text: string): string => digitsOf(text).slice(0, CODE_DIGITS);

/**
 * Filters what is typed into a field for names: what begins with digits may still become an e-mail address, so nothing
 * is changed then.
 */
export function filterIdentifierInput(text: string, emailAllowed: boolean): string {
  return emailAllowed ? text : filterPhoneDigits(text);
}

/**
 * Tidies a phone number as people write or copy it ("+86 138-0013-8222", with invisible marks around it): without all
 * that.
 */
export function tidyPhoneNumber(text: string): string {
  const number = text.normalize("NFKC").replace(/[\s\p{Pd}\p{Cf}()]/gu, "");
  return number.replace(/^(?:\+|00)?86(?=1\d{10}$)/, "");
}

export const isMainlandMobileNumber = (text: string): boolean => /^1[3-9]\d{9}$/.test(tidyPhoneNumber(text));

export const isSixDigitCode = (text: string): boolean => /^\d{6}$/.test(text.trim());

export const isEmailAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());

export function isValidIdentifier(text: string, emailAllowed: boolean): boolean {
  return emailAllowed && text.includes("@") ? isEmailAddress(text) : isMainlandMobileNumber(text);
}

export function normalizeIdentifier(text: string): string {
  const trimmed = text.trim();
  return trimmed.includes("@") ? trimmed.toLowerCase() : tidyPhoneNumber(trimmed);
}

export function identifierPayload(text: string): { email: string } | { phone: string } {
  const identifier = normalizeIdentifier(text);
  return identifier.includes("@") ? { email: identifier } : { phone: identifier };
}

/** A message that a form keeps and translates when it draws, so that it follows a change of language. */
export type FormMessage =
  | { type: "i18n"; key: TextKey; options?: Record<string, unknown> }
  | { type: "message"; message: string };

export type Translate = (key: TextKey, options: Record<string, unknown>) => string;

export const formI18nMessage = (key: TextKey, options?: Record<string, unknown>): FormMessage => ({
  type: "i18n",
  key,
  ...(options && { options }),
});

/** A text shown as it comes, such as the server's own. */
export const formPlainMessage = (message: string): FormMessage => ({ type: "message", message });

export function resolveFormMessage(message: FormMessage | null | undefined, translate: Translate): string {
  if (!message) return "";
  return message.type === "message" ? message.message : translate(message.key, message.options ?? {});
}

export function resolveFormMessages<Field extends string>(
  messages: Record<Field, FormMessage | null | undefined>,
  translate: Translate,
): Record<Field, string>;
export function resolveFormMessages<Field extends string>(
  messages: Partial<Record<Field, FormMessage | null | undefined>>,
  translate: Translate,
): Partial<Record<Field, string>>;
export function resolveFormMessages(
  messages: Record<string, FormMessage | null | undefined>,
  translate: Translate,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(messages).map(([field, message]) => [field, resolveFormMessage(message, translate)]),
  );
}

/** The catalog key to show when the server says that the phone number has an account already. */
export function mapPhoneTakenError(serverError: string): TextKey | undefined {
  const taken = PHONE_TAKEN.some((words) => words.every((word) => serverError.toLowerCase().includes(word)));
  return taken ? "auth:registerForm.errors.phoneAlreadyRegistered" : undefined;
}

const PHONE_TAKEN = [
  ["email/phone", "already registered"],
  ["邮箱/手机号", "已被注册"],
  ["手机号", "已被注册"],
];

function digitsOf(text: string): string {
  return text.replace(/\D/g, "");
}
