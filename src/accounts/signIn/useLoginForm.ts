/*
 * Holds the state of a sign-in form that works with a password or with a code sent to the person.
 * Typed text is filtered, stored and checked here, and submit picks the request that fits the
 * current method. For the code way, sendCode has to succeed first, because it leaves the challenge
 * key that submit sends along; changing the username discards that key. Failures of signing in
 * show through the auth store's error, failures of sending a code through the feedback of the code
 * field.
 */
import { type SyntheticEvent, useRef, useState } from "react";
import type { CodeLoginRequest, LoginRequest, SendCodeRequest } from "#protocol/api/auth.ts";
import {
  filterCodeDigits,
  filterIdentifierInput,
  formI18nMessage,
  formPlainMessage,
  normalizeIdentifier,
  type Translate,
} from "../accountForms.ts";
import { checkCode, checkIdentifier } from "./fieldRules.ts";
import { isGenericFailure } from "./genericFailures.ts";
import { useCodeRequest } from "./useCodeRequest.ts";
import { type ExtractError, useFormFeedback } from "./useFormFeedback.ts";

export type LoginMethod = "password" | "verification";
export type LoginField = "username" | "password" | "verificationCode";

export interface LoginFormOptions {
  login: (request: LoginRequest) => Promise<unknown>;
  loginWithVerificationCode: (request: CodeLoginRequest) => Promise<unknown>;
  sendVerificationCode: (request: SendCodeRequest) => Promise<{ message?: string } | void>;
  /** The auth store's own, which it sets when one of these requests fails. */
  error: string | null;
  setError: (error: string | null) => void;
  translate: Translate;
  extractError: ExtractError;
  initialMethod?: LoginMethod;
  /**
   * Like initialMethod, this is only the starting value of a state: changing it after the first
   * render has no effect.
   */
  defaultRememberMe?: boolean;
  onSuccess?: () => void;
  emailLoginEnabled?: boolean;
}

/** Signing in with a password or with a code. */
export function useLoginForm({
  login,
  loginWithVerificationCode,
  sendVerificationCode,
  error,
  setError,
  translate,
  extractError,
  initialMethod = "password",
  defaultRememberMe = true,
  onSuccess,
  emailLoginEnabled = false,
}: LoginFormOptions) {
  const [method, setMethod] = useState(initialMethod);
  const [fields, setFields] = useState({ username: "", password: "", verificationCode: "" });
  const [rememberMe, setRememberMe] = useState(defaultRememberMe);
  const feedback = useFormFeedback<LoginField>(translate);
  const code = useCodeRequest();
  /** Goes with the code that was last asked for; a code only opens the account together with it. */
  const challengeKey = useRef<string>(undefined);
  const isVerification = method === "verification";

  // The comparison uses the filtered value. If the filter drops a typed character and the username
  // stays the same, the code already sent remains usable; any real change drops the key, cancels a
  // request still under way and ends the countdown.
  const store = (field: LoginField, value: string) => {
    if (field === "username" && value !== fields.username) {
      challengeKey.current = undefined;
      code.forget();
    }
    setFields((current) => ({ ...current, [field]: value }));
  };
  const setField = (field: LoginField, typed: string) => {
    store(field, filterTyped(field, typed, emailLoginEnabled));
    feedback.showError(field, undefined);
    // The store's error belongs to the last attempt, so it goes as soon as something is typed in
    // any field.
    setError(null);
  };

  const resetFeedback = () => {
    feedback.clear();
    setError(null);
  };
  const switchMethod = (next: LoginMethod) => {
    // Choosing the current method again must not wipe the messages that are showing.
    if (next === method) return;
    resetFeedback();
    setMethod(next);
    // Goes through store and not setFields, so that a username changed by the filter also drops
    // the code that was sent for the old one.
    store("username", filterIdentifierInput(fields.username, emailLoginEnabled));
  };

  // The two parts of the key combine: asking for a code with e-mail allowed gives
  // usernameBeforeCodeEmailOrPhone, a password sign-in without e-mail gives usernameRequired.
  const checkUsername = (isForCode: boolean) =>
    checkIdentifier(fields.username, emailLoginEnabled, {
      missing: `auth:loginForm.errors.${isForCode ? "usernameBeforeCode" : "usernameRequired"}${emailLoginEnabled ? "EmailOrPhone" : ""}`,
      badPhone: "auth:loginForm.errors.phoneInvalid",
      badEmail: "auth:loginForm.errors.emailInvalid",
    });
  // Trimming serves the check alone: a password of nothing but spaces is refused, yet spaces
  // around a real one are sent.
  const checkPassword = () =>
    fields.password.trim() ? undefined : formI18nMessage("auth:loginForm.errors.passwordRequired");
  // Checks only the fields of the current method, since an error on a field of the other one would
  // block the form.
  const validate = () =>
    feedback.showErrors(
      isVerification
        ? { username: checkUsername(true), verificationCode: checkCode("loginForm", fields.verificationCode) }
        : { username: checkUsername(false), password: checkPassword() },
    );

  const sendCode = async () => {
    // Only the username matters at this point. showErrors replaces the whole set, so an old error
    // on the code field goes too.
    if (!feedback.showErrors({ username: checkUsername(true) })) return;
    // Each request gets its own key, which stays local until the code was sent. If sending fails,
    // the ref still holds the key of the earlier code.
    const key = crypto.randomUUID();
    const username = normalizeIdentifier(fields.username);
    await code.request({
      send: () => sendVerificationCode({ username, code_type: "login", challenge_key: key }),
      successKey: `auth:loginForm.success.codeSent${emailLoginEnabled ? "EmailOrPhone" : ""}`,
      onSent(message) {
        // useCodeRequest calls this for the latest request only, so an answer that arrives after
        // the username was changed cannot bring back a key for the old one.
        challengeKey.current = key;
        // clear also removes the success message, so it has to run before showSuccess.
        feedback.clear();
        feedback.showSuccess(message);
      },
      onFailed(failure) {
        const text = extractError(failure, SEND_FAILED);
        // A generic text is swapped for a catalog message, which follows a change of language;
        // anything more specific is shown in its own words.
        const message = isGenericFailure(text) ? formI18nMessage(SEND_FAILED) : formPlainMessage(text);
        feedback.showErrors({ verificationCode: message });
        feedback.showSuccess(null);
      },
    });
  };

  const signIn = async (username: string) => {
    if (!isVerification) return login({ username, password: fields.password, remember_me: rememberMe });
    return loginWithVerificationCode({
      username,
      verification_code: fields.verificationCode.trim(),
      remember_me: rememberMe,
      challenge_key: challengeKey.current!,
    });
  };
  const submit = async (event?: SyntheticEvent) => {
    event?.preventDefault();
    feedback.showSuccess(null);
    if (!validate()) return;
    // A code without its key cannot be used, so no request is made if none was sent for this
    // username. This also makes the non-null assertion in signIn hold.
    if (isVerification && !challengeKey.current) {
      feedback.showErrors({ verificationCode: formI18nMessage(SEND_FAILED) });
      return;
    }
    try {
      await signIn(normalizeIdentifier(fields.username));
    } catch {
      return; // the auth store holds the reason, which shows as `submitError`
    }
    // Reached only after the request has resolved, and outside the try, so that an error thrown by
    // the callback is not taken for a failed sign-in.
    onSuccess?.();
  };

  // canSubmit asks for the secret of the current method, so a password left over from the other
  // one does not enable the button.
  const secret = isVerification ? fields.verificationCode : fields.password;
  return {
    method,
    isVerification,
    ...fields,
    rememberMe,
    codeSending: code.codeSending,
    countdown: code.countdown,
    fieldErrors: feedback.fieldErrors,
    firstFieldError: feedback.firstFieldError,
    submitError: error,
    successMessage: feedback.successMessage,
    canSubmit: Boolean(fields.username.trim() && secret.trim()),
    setRememberMe,
    setField,
    switchMethod,
    resetFeedback,
    sendCode,
    submit,
  };
}

const SEND_FAILED = "auth:loginForm.errors.sendCodeFailed";

/**
 * A password passes unchanged, because altering it silently would make a correct one fail.
 */
function filterTyped(field: LoginField, typed: string, emailAllowed: boolean): string {
  if (field === "username") return filterIdentifierInput(typed, emailAllowed);
  return field === "verificationCode" ? filterCodeDigits(typed) : typed;
}
