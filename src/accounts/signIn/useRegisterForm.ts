/*
 * Holds the state of creating an account: an identifier, a code sent to it and a password entered
 * twice. Typing passes through a filter into the fields, sendCode asks for a code for the
 * identifier, and submit checks everything before it registers. Messages come from two places, the
 * form feedback for fields and sent codes and the auth store's error for a failed registration, so
 * setField and resetFeedback deal with both.
 */
import { type SyntheticEvent, useState } from "react";
import type { RegisterRequest, SendCodeRequest } from "#protocol/api/auth.ts";
import {
  type FormMessage,
  filterIdentifierInput,
  formI18nMessage,
  formPlainMessage,
  identifierPayload,
  mapPhoneTakenError,
  normalizeIdentifier,
  type Translate,
} from "../accountForms.ts";
import {
  checkCode,
  checkConfirmation,
  checkIdentifier,
  checkNewPassword,
  filterNewPassword,
} from "./fieldRules.ts";
import { isGenericFailure } from "./genericFailures.ts";
import { useCodeRequest } from "./useCodeRequest.ts";
import { type ExtractError, useFormFeedback } from "./useFormFeedback.ts";

/** `phone` holds what the account will be known by, also when that is an e-mail address. */
export type RegisterField = "phone" | "password" | "confirmPassword" | "verificationCode";

export interface RegisterFormOptions {
  register: (request: RegisterRequest) => Promise<unknown>;
  sendVerificationCode: (request: SendCodeRequest) => Promise<{ message?: string } | void>;
  /** The auth store's own error, which it sets when registering fails. */
  error: string | null;
  setError: (error: string | null) => void;
  translate: Translate;
  extractError: ExtractError;
  /** A further rule for the password: the text that says what is wrong with it. */
  extraPasswordError?: (password: string) => string | undefined;
  /**
   * Called with nothing once registering has resolved; whatever should follow is up to the caller.
   */
  onSuccess?: () => void;
  emailLoginEnabled?: boolean;
}

/** Creating an account: its address, proven by a code, and a password. */
export function useRegisterForm({
  register,
  sendVerificationCode,
  error,
  setError,
  translate,
  extractError,
  extraPasswordError,
  onSuccess,
  emailLoginEnabled = false,
}: RegisterFormOptions) {
  const [fields, setFields] = useState({
    phone: "",
    password: "",
    confirmPassword: "",
    verificationCode: "",
  });
  const feedback = useFormFeedback<RegisterField>(translate);
  const code = useCodeRequest();

  const setField = (field: RegisterField, typed: string) => {
    const { value, problem } = filterTyped(field, typed, emailLoginEnabled);
    // A code belongs to the identifier it was sent to, so a changed one cancels the request and
    // the wait. The filtered value is compared, which means that a keystroke the filter removes
    // changes nothing.
    if (field === "phone" && value !== fields.phone) code.forget();
    setFields((current) => ({ ...current, [field]: value }));
    // Shows what the filter objected to, or removes this field's old error when problem is
    // undefined.
    feedback.showError(field, problem);
    setError(null);
  };
  const resetFeedback = () => {
    feedback.clear();
    setError(null);
  };

  // With e-mail allowed, an empty field gives the key phoneRequiredEmailOrPhone, otherwise
  // phoneRequired.
  const checkPhone = () =>
    checkIdentifier(fields.phone, emailLoginEnabled, {
      missing: `auth:registerForm.errors.phoneRequired${emailLoginEnabled ? "EmailOrPhone" : ""}`,
      badPhone: "auth:registerForm.errors.phoneInvalid",
      badEmail: "auth:registerForm.errors.emailInvalid",
    });
  // The caller's rule is asked only when our own finds nothing, so it may rely on a password that
  // has passed ours, and one problem is shown at a time. An empty string from it counts as no
  // objection.
  const checkPassword = () => {
    const problem = checkNewPassword("registerForm", fields.password);
    const extra = problem ? undefined : extraPasswordError?.(fields.password);
    return extra ? formPlainMessage(extra) : problem;
  };
  // The keys follow the order of the fields in the form, and firstFieldError takes the first
  // message it finds. With a missing identifier and a missing code, it is the identifier's that
  // counts.
  const validate = () =>
    feedback.showErrors({
      phone: checkPhone(),
      password: checkPassword(),
      confirmPassword: checkConfirmation("registerForm", fields.password, fields.confirmPassword),
      verificationCode: checkCode("registerForm", fields.verificationCode),
    });

  const sendCode = async () => {
    // Asking for a code needs nothing but the identifier, so the passwords may still be empty.
    // Their errors vanish here and return with the next submit.
    if (!feedback.showErrors({ phone: checkPhone() })) return;
    // Kept for the whole request, so that a failure is described for the identifier it was sent
    // with.
    const username = normalizeIdentifier(fields.phone);
    await code.request({
      send: () => sendVerificationCode({ username, code_type: "register" }),
      successKey: `auth:registerForm.success.codeSent${emailLoginEnabled ? "EmailOrPhone" : ""}`,
      onSent(message) {
        // Comes first because clear would also take away the success message set next.
        feedback.clear();
        feedback.showSuccess(message);
      },
      onFailed(failure) {
        const text = extractError(failure, SEND_FAILED);
        // The failure shows at the code field, which stands beside the button that was pressed,
        // and replaces all other field errors.
        feedback.showErrors({ verificationCode: describeSendFailure(text, username) });
        feedback.showSuccess(null);
      },
    });
  };

  const submit = async (event?: SyntheticEvent) => {
    event?.preventDefault();
    // The note that a code was sent is removed before the checks, so it does not stay beside their
    // errors.
    feedback.showSuccess(null);
    if (!validate()) return;
    try {
      // The confirmation is only compared in the form and never sent. The code loses the spaces
      // around it, the password keeps its own.
      await register({
        ...identifierPayload(fields.phone),
        password: fields.password,
        verification_code: fields.verificationCode.trim(),
      });
    } catch {
      return; // the auth store holds the reason, which shows as `submitError`
    }
    // Lies outside the try, so that an exception from the callback is not swallowed as a failed
    // registration.
    onSuccess?.();
  };

  return {
    ...fields,
    codeSending: code.codeSending,
    countdown: code.countdown,
    fieldErrors: feedback.fieldErrors,
    firstFieldError: feedback.firstFieldError,
    submitError: error,
    successMessage: feedback.successMessage,
    canSubmit: Object.values(fields).every((value) => value.trim()),
    setField,
    resetFeedback,
    sendCode,
    submit,
  };
}

/**
 * Serves both as the fallback for extractError and as the message that replaces a generic failure
 * text.
 */
const SEND_FAILED = "auth:registerForm.errors.sendCodeFailed";

/**
 * The code is stored as typed, and its spaces are dealt with on sending. Only the password fields
 * can return a problem together with the value.
 */
function filterTyped(
  field: RegisterField,
  typed: string,
  emailAllowed: boolean,
): { value: string; problem?: FormMessage } {
  if (field === "phone") return { value: filterIdentifierInput(typed, emailAllowed) };
  return field === "verificationCode" ? { value: typed } : filterNewPassword("registerForm", typed);
}

function describeSendFailure(text: string, username: string): FormMessage {
  // the catalog's text speaks of a phone number, so an e-mail address keeps the server's own words
  const takenKey = username.includes("@") ? undefined : mapPhoneTakenError(text);
  if (takenKey) return formI18nMessage(takenKey);
  return isGenericFailure(text) ? formI18nMessage(SEND_FAILED) : formPlainMessage(text);
}
