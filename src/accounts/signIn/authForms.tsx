import type { AuthMode } from "./authEntry.ts";
import { ForgotPasswordForm } from "./forgotPasswordForm.tsx";
import { Handover } from "./handover.tsx";
import { LoginForm } from "./loginForm.tsx";
import { RegisterForm } from "./registerForm.tsx";

interface AuthFormsProps {
  mode: AuthMode;
  onModeChange: (mode: AuthMode) => void;
  onRegisterSuccess?: () => void;
  onResetSuccess?: () => void;
}

/** The form of a mode, with its ways to the others. */
export function AuthForms({ mode, onModeChange, onRegisterSuccess, onResetSuccess }: AuthFormsProps) {
  const toLogin = () => onModeChange("login");
  return (
    <Handover value={mode}>
      {(shown) => {
        if (shown === "register")
          return <RegisterForm onSwitchToLogin={toLogin} onRegisterSuccess={onRegisterSuccess} />;
        if (shown === "forgot-password")
          return <ForgotPasswordForm onSwitchToLogin={toLogin} onResetSuccess={onResetSuccess} />;
        return (
          <LoginForm
            onSwitchToRegister={() => onModeChange("register")}
            onSwitchToForgotPassword={() => onModeChange("forgot-password")}
          />
        );
      }}
    </Handover>
  );
}
