/*
 * Draws the sign-up form and joins three sources: the auth store supplies the requests and the
 * last failure, useRegisterForm keeps the typed values and checks them, and useFormActions runs
 * the buttons and moves the focus afterwards. Each field gets its value and change handler from
 * fieldOf, so the inputs hold no copy of the form's state here.
 */
import { useTranslation } from "react-i18next";
import { IS_BACKEND_HERE } from "#src/services/apiConfig.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { useAuthStore } from "../authStore.ts";
import { CodeField } from "./codeField.tsx";
import { fieldOf } from "./fieldOf.ts";
import { FORM, FormLink, InlineError } from "./formParts.tsx";
import { NewPasswordFields } from "./newPasswordFields.tsx";
import { TextField } from "./textField.tsx";
import { useFormActions } from "./useFormActions.ts";
import { useRegisterForm } from "./useRegisterForm.ts";

export interface RegisterFormProps {
  onSwitchToLogin: () => void;
  onRegisterSuccess?: () => void;
}

export function RegisterForm({ onSwitchToLogin, onRegisterSuccess }: RegisterFormProps) {
  const { t } = useTranslation("auth");
  // The store is spread first, so the options named below it win over entries of the same name. It
  // has to bring register, sendVerificationCode, error and setError, since none of them is passed
  // separately.
  const form = useRegisterForm({
    ...useAuthStore(),
    translate: t,
    extractError: (error, fallbackKey) => failureText(error, t(fallbackKey)),
    onSuccess: onRegisterSuccess,
    emailLoginEnabled: true,
  });
  // This sendCode only handles the focus and has to be given form.sendCode, which makes the
  // request. submit likewise wraps form.submit and keeps isSubmitting true until that promise
  // settles.
  const { formRef, isSubmitting, submit, sendCode } = useFormActions();
  return (
    <form ref={formRef} noValidate onSubmit={(event) => submit(event, form.submit)} className={FORM}>
      <TextField
        {...fieldOf(form, "phone")}
        autoComplete="username"
        label={t("loginForm.labels.emailOrPhone", "邮箱或手机号")}
        hint={IS_BACKEND_HERE && t("registerForm.staysHere", "你的账号只保存在这台电脑上")}
      />
      <NewPasswordFields
        password={{ ...fieldOf(form, "password"), label: t("loginForm.labels.password", "密码") }}
        confirmation={{
          ...fieldOf(form, "confirmPassword"),
          label: t("passwordInput.repeat", "确认密码"),
        }}
      />
      <CodeField
        {...fieldOf(form, "verificationCode")}
        countdown={form.countdown}
        sending={form.codeSending}
        sendLabel={t("loginForm.actions.sendCode", "发送验证码")}
        onSend={() => sendCode(form.sendCode)}
        hint={form.successMessage}
      />
      <InlineError>{!form.firstFieldError && form.submitError}</InlineError>
      <Button type="submit" variant="primary" size="large" loading={isSubmitting}>
        {isSubmitting
          ? t("registerForm.actions.registering", "注册中…")
          : t("registerForm.actions.register", "注册")}
      </Button>
      <p className="text-center text-muted">
        {t("registerForm.noAccount", "已有账户？")}{" "}
        <FormLink onClick={onSwitchToLogin}>{t("registerForm.actions.loginNow", "立即登录")}</FormLink>
      </p>
    </form>
  );
}
