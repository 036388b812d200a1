/*
 * Walks through a password reset in one form: first an address to which a code is sent, then that
 * code with a new password typed twice. useForgotPasswordForm keeps the values, the step and the
 * errors, and reaches the server through the two requests taken from the auth store.
 * useFormActions wraps submitting and resending. The step decides which handler a submit runs,
 * which fields show and what the button says.
 */
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useAuthStore } from "../authStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { CODE_NOTICE_ID } from "../codeNotice.ts";
import { CodeField } from "./codeField.tsx";
import { fieldOf } from "./fieldOf.ts";
import { FORM, FormLink, InlineError } from "./formParts.tsx";
import { NewPasswordFields } from "./newPasswordFields.tsx";
import { TextField } from "./textField.tsx";
import { useFormActions } from "./useFormActions.ts";
import { useForgotPasswordForm } from "./useForgotPasswordForm.ts";

export interface ForgotPasswordFormProps {
  onSwitchToLogin: () => void;
  onResetSuccess?: () => void;
}

export function ForgotPasswordForm({ onSwitchToLogin, onResetSuccess }: ForgotPasswordFormProps) {
  const { t } = useTranslation("auth");
  const { forgotPassword, resetPassword } = useAuthStore();
  const form = useForgotPasswordForm({
    forgotPassword,
    resetPassword,
    translate: t,
    // The hook names only the key of a fallback text, so the key is translated here before
    // failureText gets it.
    extractError: (error, fallbackKey) => failureText(error, t(fallbackKey)),
    // The toast is raised before the parent is told, and also when no onResetSuccess was passed.
    onResetSuccess() {
      toast.success(t("forgotForm.success.resetSuccess", "密码重置成功，请使用新密码登录"), {
        id: CODE_NOTICE_ID,
      });
      onResetSuccess?.();
    },
    emailLoginEnabled: true,
  });
  // isSubmitting is kept apart from form.isLoading: the code field counts as sending only while
  // something loads that is not a submit, so a resend does not look like a reset, nor the other
  // way round.
  const { formRef, isSubmitting, submit, sendCode } = useFormActions();
  const isRequest = form.step === "request";
  return (
    <form
      ref={formRef}
      noValidate
      onSubmit={(event) => submit(event, isRequest ? form.submitRequest : form.submitReset)}
      className={FORM}
    >
      <TextField
        {...fieldOf(form, "username")}
        autoComplete="username"
        // the code only counts for the address that it was sent to
        readOnly={!isRequest}
        label={t("forgotForm.labels.emailOrPhone", "邮箱或手机号")}
        hint={
          isRequest &&
          t("forgotForm.subheading.requestEmailOrPhone", "输入邮箱或手机号，我们会向你发送验证码")
        }
      />
      {!isRequest && (
        <>
          <CodeField
            {...fieldOf(form, "verificationCode")}
            sendLabel={t("forgotForm.actions.resend", "重新发送")}
            onSend={() => sendCode(form.resend)}
            sending={form.isLoading && !isSubmitting}
            countdown={form.countdown}
            hint={form.successMessage}
          />
          <NewPasswordFields
            password={{
              ...fieldOf(form, "newPassword"),
              label: t("forgotForm.labels.newPassword", "新密码"),
            }}
            confirmation={{
              ...fieldOf(form, "confirmPassword"),
              label: t("forgotForm.labels.confirmPassword", "确认新密码"),
            }}
          />
        </>
      )}
      <InlineError>{form.generalError}</InlineError>
      <Button type="submit" variant="primary" size="large" loading={isSubmitting}>
        {t(SUBMIT_LABELS[form.step][isSubmitting ? "running" : "idle"])}
      </Button>
      <p className="text-center">
        <FormLink onClick={onSwitchToLogin}>{t("forgotForm.actions.backToLogin", "返回登录")}</FormLink>
      </p>
    </form>
  );
}

/**
 * Looked up by step and then by state: "reset" during a submit gives
 * "forgotForm.actions.resetting". The table may stand below the component because it is read only
 * on rendering, after the module has run.
 */
const SUBMIT_LABELS = {
  request: { idle: "forgotForm.actions.sendCode", running: "forgotForm.actions.sending" },
  reset: { idle: "forgotForm.actions.reset", running: "forgotForm.actions.resetting" },
} as const;
