/*
 * Holds the state of a password reset in two steps. submitRequest checks the identifier, asks for
 * a code and moves the form on to the second step, where submitReset sends the code together with
 * the new password. Both requests and resend go through attempt, which keeps the loading flag and
 * the general error, while errors of single fields live in the form feedback. The username typed
 * in the first step stays in the shared fields and is sent again with the reset.
 */
import { type SyntheticEvent, useEffect, useRef, useState } from "react";
import type { ForgotPasswordRequest, ResetPasswordRequest } from "#protocol/api/auth.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import {
  type FormMessage,
  filterIdentifierInput,
  formI18nMessage,
  formPlainMessage,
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
import { useCountdown } from "./useCountdown.ts";
import { type ExtractError, useFormFeedback } from "./useFormFeedback.ts";

export type ForgotPasswordField = "username" | "verificationCode" | "newPassword" | "confirmPassword";

export interface ForgotPasswordFormOptions {
  forgotPassword: (request: ForgotPasswordRequest) => Promise<{ message?: string } | void>;
  resetPassword: (request: ResetPasswordRequest) => Promise<unknown>;
  translate: Translate;
  extractError: ExtractError;
  /** Another rule for the new password in place of our own. */
  getResetPasswordError?: (password: string, translate: Translate) => string | undefined;
  /**
   * Called after the reset request has succeeded; a failed check or request never gets that far.
   */
  onResetSuccess?: () => void;
  emailLoginEnabled?: boolean;
}

/** The form draws its second step first, so that screen readers notice the message as something new in it. */
const SUCCESS_MESSAGE_DELAY_MS = 100;

/** A new password for somebody who has lost theirs: first a code is asked for, then both are entered. */
export function useForgotPasswordForm({
  forgotPassword,
  resetPassword,
  translate,
  extractError,
  getResetPasswordError,
  onResetSuccess,
  emailLoginEnabled = false,
}: ForgotPasswordFormOptions) {
  // Only a successful submitRequest moves this to "reset", and nothing in the hook moves it back.
  const [step, setStep] = useState<"request" | "reset">("request");
  const [fields, setFields] = useState({
    username: "",
    verificationCode: "",
    newPassword: "",
    confirmPassword: "",
  });
  const feedback = useFormFeedback<ForgotPasswordField>(translate);
  // Holds finished text, unlike the field errors, which are kept as messages and translated at
  // each render.
  const [generalError, setGeneralError] = useState("");
  const [isLoading, setIsLoading] = useState(false);
  const { countdown, start, isActive } = useCountdown();
  const messageTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Leaving the form within the delay drops the pending message, so the timer does not set state
  // on a form that is gone.
  useEffect(() => () => clearTimeout(messageTimer.current), []);

  // The value is filtered before it is stored, and whatever the filter objects to shows at once.
  // When it has no objection, the undefined problem removes the field's earlier error; errors of
  // other fields stay until the next check.
  const setField = (field: ForgotPasswordField, typed: string) => {
    const { value, problem } = filterTyped(field, typed, emailLoginEnabled);
    setFields((current) => ({ ...current, [field]: value }));
    feedback.showError(field, problem);
    setGeneralError("");
  };

  /** True when the request went well; a failure shows as the general error. */
  const attempt = async (request: () => Promise<void>, fallbackKey: TextKey): Promise<boolean> => {
    setIsLoading(true);
    setGeneralError("");
    try {
      await request();
      return true;
    } catch (error) {
      // The failure ends here and becomes text, so callers have to look at the returned boolean
      // instead of catching.
      setGeneralError(extractError(error, fallbackKey));
      return false;
    } finally {
      setIsLoading(false);
    }
  };
  const askForCode = async () => {
    const answer = await forgotPassword({ username: normalizeIdentifier(fields.username) });
    // The wait begins only once the request has resolved. After a failure the countdown is left as
    // it was, so a person can try again without a new wait.
    start();
    return answer?.message;
  };

  const submitRequest = async (event?: SyntheticEvent) => {
    event?.preventDefault();
    // The suffix picks the wording: with e-mail allowed, an empty field gives the key
    // usernameRequiredEmailOrPhone, otherwise usernameRequired.
    const problem = checkIdentifier(fields.username, emailLoginEnabled, {
      missing: `auth:forgotForm.errors.usernameRequired${emailLoginEnabled ? "EmailOrPhone" : ""}`,
      badPhone: "auth:forgotForm.errors.usernameInvalid",
      badEmail: "auth:forgotForm.errors.emailInvalid",
    });
    if (!feedback.showErrors({ username: problem })) return;

    const isSent = await attempt(async () => {
      const message = await askForCode();
      // The step changes before the timer is set, so the message arrives about 100 ms later, in a
      // second step that is already drawn.
      setStep("reset");
      const sentKey: TextKey = `auth:forgotForm.success.codeSent${emailLoginEnabled ? "EmailOrPhone" : ""}`;
      messageTimer.current = setTimeout(
        () => feedback.showSuccess(message ? formPlainMessage(message) : formI18nMessage(sentKey)),
        SUCCESS_MESSAGE_DELAY_MS,
      );
    }, "auth:forgotForm.errors.sendCodeFailed");
    // A success message from an earlier request must not stand beside the new failure.
    if (!isSent) feedback.showSuccess(null);
  };

  const resend = async () => {
    // Does nothing while the countdown runs: after a sent code it starts at 60, so the next
    // request goes out when it has reached 0. Unlike submitRequest, this keeps the step and shows
    // no success message.
    if (isActive) return;
    await attempt(async () => void (await askForCode()), "auth:forgotForm.errors.resendFailed");
  };

  // A rule passed in by the caller replaces our own entirely; the two are never combined. An empty
  // string from it counts as no error, just like undefined.
  const checkPassword = (): FormMessage | undefined => {
    if (!getResetPasswordError) return checkNewPassword("forgotForm", fields.newPassword);
    const text = getResetPasswordError(fields.newPassword, translate);
    return text ? formPlainMessage(text) : undefined;
  };
  const submitReset = async (event?: SyntheticEvent) => {
    event?.preventDefault();
    // All three checks run, so every problem shows at the same time. The order of the keys
    // matters, because firstFieldError takes the first message it finds: the password comes before
    // the code.
    const isValid = feedback.showErrors({
      newPassword: checkPassword(),
      confirmPassword: checkConfirmation("forgotForm", fields.newPassword, fields.confirmPassword),
      verificationCode: checkCode("forgotForm", fields.verificationCode),
    });
    if (!isValid) return;

    // Spaces around the code are cut off, while the password goes out exactly as typed.
    const isReset = await attempt(async () => {
      await resetPassword({
        username: normalizeIdentifier(fields.username),
        verification_code: fields.verificationCode.trim(),
        new_password: fields.newPassword,
      });
    }, "auth:forgotForm.errors.resetFailed");
    // Stands outside attempt, so an exception in the callback is not shown as a failed reset.
    if (isReset) onResetSuccess?.();
  };

  return {
    step,
    ...fields,
    isLoading,
    countdown,
    fieldErrors: feedback.fieldErrors,
    firstFieldError: feedback.firstFieldError,
    generalError,
    successMessage: feedback.successMessage,
    canRequest: Boolean(fields.username.trim()),
    canReset: [fields.newPassword, fields.confirmPassword, fields.verificationCode].every((value) =>
      value.trim(),
    ),
    setField,
    submitRequest,
    resend,
    submitReset,
  };
}

/**
 * Only the password fields can bring a problem while typing. The code is stored as typed and
 * trimmed when it is sent.
 */
function filterTyped(
  field: ForgotPasswordField,
  typed: string,
  emailAllowed: boolean,
): { value: string; problem?: FormMessage } {
  if (field === "username") return { value: filterIdentifierInput(typed, emailAllowed) };
  return field === "verificationCode" ? { value: typed } : filterNewPassword("forgotForm", typed);
}
