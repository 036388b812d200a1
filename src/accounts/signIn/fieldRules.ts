import { type FormMessage, formI18nMessage, isSixDigitCode, isValidIdentifier } from "../accountForms.ts";
import { findPasswordProblem, sanitizePasswordInput } from "./password.ts";

/** What the forms check, each in its own words: the first parameter names the group of texts. */

type Form = "loginForm" | "registerForm" | "forgotForm";
type NewPasswordForm = Exclude<Form, "loginForm">;
type Problem = FormMessage | undefined;

interface IdentifierKeys {
  required: string;
  phoneInvalid: string;
}

/** An e-mail address or a phone number, or only the latter. */
export function checkIdentifier(
  form: Form,
  text: string,
  emailAllowed: boolean,
  keys: IdentifierKeys,
): Problem {
  const say = (key: string) => formI18nMessage(`${form}.errors.${key}`);
  if (!text.trim()) return say(keys.required + (emailAllowed ? "EmailOrPhone" : ""));
  if (isValidIdentifier(text, emailAllowed)) return undefined;
  return say(emailAllowed && text.includes("@") ? "emailInvalid" : keys.phoneInvalid);
}

export function checkCode(form: Form, code: string): Problem {
  if (!code.trim()) return formI18nMessage(`${form}.errors.codeRequired`);
  return isSixDigitCode(code) ? undefined : formI18nMessage(`${form}.errors.codeInvalid`);
}

export function checkNewPassword(form: NewPasswordForm, password: string): Problem {
  const problem = findPasswordProblem(password);
  return problem && aboutPassword(form, problem);
}

export function checkConfirmation(form: NewPasswordForm, password: string, repeated: string): Problem {
  if (!repeated.trim()) return formI18nMessage(`${form}.errors.confirmPasswordRequired`);
  return repeated === password ? undefined : formI18nMessage(`${form}.errors.confirmPasswordMismatch`);
}

/** Takes out what no password may hold, and says so. */
export function filterNewPassword(form: NewPasswordForm, typed: string): { value: string; problem: Problem } {
  const { value, notice } = sanitizePasswordInput(typed);
  return { value, problem: notice && aboutPassword(form, notice === "cjk" ? "NoCjk" : "NoWhitespace") };
}

function aboutPassword(form: NewPasswordForm, problem: string): FormMessage {
  const field = form === "registerForm" ? "password" : "newPassword";
  return formI18nMessage(`${form}.errors.${field}${problem}`);
}
