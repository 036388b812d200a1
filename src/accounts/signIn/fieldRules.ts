import type { TextKey } from "#src/locales/textKey.ts";
import {
  type FormMessage,
  formI18nMessage,
  isSixDigitCode,
  isValidIdentifier,
  normalizeIdentifier,
} from "../accountForms.ts";
import {
  findPasswordProblem,
  PASSWORD_MAX_LENGTH,
  type PasswordProblem,
  sanitizePasswordInput,
} from "./password.ts";

/** What the forms check, each in its own words: `form` names the group of texts. */

type Form = "loginForm" | "registerForm" | "forgotForm";
type NewPasswordForm = Exclude<Form, "loginForm">;
type Problem = FormMessage | undefined;

interface IdentifierTexts {
  missing: TextKey;
  badPhone: TextKey;
  badEmail: TextKey;
}

/** An e-mail address or a phone number, or only the latter. */
export function checkIdentifier(text: string, emailAllowed: boolean, texts: IdentifierTexts): Problem {
  if (!text.trim()) return formI18nMessage(texts.missing);
  if (isValidIdentifier(text, emailAllowed)) return undefined;
  if (emailAllowed && text.includes("@")) return formI18nMessage(texts.badEmail);
  // elsewhere people have other numbers, in which they would find no fault
  const isMainlandTry = normalizeIdentifier(text).startsWith("1");
  return formI18nMessage(
    emailAllowed && !isMainlandTry ? "auth:loginForm.errors.emailOrMainlandPhone" : texts.badPhone,
  );
}

export function checkCode(form: Form, code: string): Problem {
  if (!code.trim()) return formI18nMessage(`auth:${form}.errors.codeRequired`);
  return isSixDigitCode(code) ? undefined : formI18nMessage(`auth:${form}.errors.codeInvalid`);
}

export function checkNewPassword(form: NewPasswordForm, password: string): Problem {
  const problem = findPasswordProblem(password);
  return problem && aboutPassword(form, problem);
}

export function checkConfirmation(form: NewPasswordForm, password: string, repeated: string): Problem {
  if (!repeated.trim()) return formI18nMessage(`auth:${form}.errors.confirmPasswordRequired`);
  return repeated === password ? undefined : formI18nMessage(`auth:${form}.errors.confirmPasswordMismatch`);
}

/** Takes out what no password may hold, and says so; says at once, too, that a pasted text is too long. */
export function filterNewPassword(form: NewPasswordForm, typed: string): { value: string; problem: Problem } {
  const { value, notice } = sanitizePasswordInput(typed);
  if (value.length > PASSWORD_MAX_LENGTH) return { value, problem: aboutPassword(form, "TooLong") };
  return { value, problem: notice && aboutPassword(form, notice === "cjk" ? "NoCjk" : "NoWhitespace") };
}

function aboutPassword(form: NewPasswordForm, problem: PasswordProblem): FormMessage {
  return formI18nMessage(
    form === "registerForm"
      ? `auth:registerForm.errors.password${problem}`
      : `auth:forgotForm.errors.newPassword${problem}`,
    { max: PASSWORD_MAX_LENGTH },
  );
}
