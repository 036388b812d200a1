/*
 * Draws what a signed-out person sees: a header whose tagline follows the current form, a notice
 * about an ended session, a hint about an invitation, the form itself and the caller's footer.
 * Which form shows is local state, handed to AuthForms together with the callback that changes it.
 * The logout reason and the invitation token come from stores, so the notice and the hint follow
 * them while the panel is open.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TextKey } from "#src/locales/textKey.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Logo } from "#src/ui/logo.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { type LogoutReason, useAuthStore } from "./authStore.ts";
import { useInvitationLinkStore } from "./invitationLink.ts";
import { AuthForms } from "./signIn/authForms.tsx";
import { type AuthMode, resolveInitialAuthEntry } from "./signIn/authEntry.ts";

/** The hint about an invitation, loaded late, as few people come with a link. */
const InvitationSignInHint = late(() => import("./invitations/signInHint.tsx"));

/** All that a signed-out person needs: who this is, one form at a time, and below it the frame's own footer. */
export function SidebarAuthInline({ footer }: { footer?: ReactNode }) {
  const { t } = useTranslation("auth");
  const hasInvitation = useInvitationLinkStore(({ token }) => token !== null);
  // Runs for the first render only: a logout reason that changes later doesn't switch the form.
  // Any reason, "manual" included, opens the login form; with null, resolveInitialAuthEntry
  // chooses from localStorage.
  const [mode, setMode] = useState<AuthMode>(() => {
    const hasAccount = useAuthStore.getState().logoutReason !== null;
    return hasAccount ? "login" : resolveInitialAuthEntry(globalThis.localStorage);
  });
  // The error lives in the store, not in a form, so it is cleared here, or it would outlast the
  // form it was about.
  const switchTo = (next: AuthMode) => {
    useAuthStore.getState().setError(null);
    setMode(next);
  };
  const taglines = {
    login: t("sidebar.tagline.login", "看得见的 AI 工作"),
    register: t("sidebar.tagline.register", "创建你的账号"),
    "forgot-password": t("sidebar.tagline.forgot", "重置你的密码"),
  };
  return (
    <section className="flex h-full flex-col overflow-y-auto bg-surface select-none [&_input]:select-text">
      <div className="mx-auto flex w-full max-w-90 flex-1 flex-col gap-6 px-5 pt-[clamp(24px,14vh,140px)] pb-6">
        <header className="flex items-center gap-3">
          <Logo size={36} />
          <div>
            <h1 className="text-xl font-semibold">Norvane</h1>
            <p className="text-muted">{taglines[mode]}</p>
          </div>
        </header>
        {mode === "login" && <EndedSession />}
        {hasInvitation && (
          <LateParts>
            <InvitationSignInHint />
          </LateParts>
        )}
        <AuthForms mode={mode} onModeChange={switchTo} onResetSuccess={() => switchTo("login")} />
      </div>
      <footer className="mx-auto flex h-11 w-full max-w-90 shrink-0 items-center px-5">{footer}</footer>
    </section>
  );
}

/** Says why the session ended: whoever didn't sign out themselves wonders why they are here. */
function EndedSession() {
  const { t } = useTranslation(["common", "organization"]);
  const reason = useAuthStore((state) => state.logoutReason);
  if (!reason || reason === "manual") return null;
  return <StatusNotice size="sm" description={t(REASONS[reason] ?? "common:apiErrors.TOKEN_EXPIRED")} />;
}

/**
 * Partial on purpose of the lookup: a reason without an entry here gets the TOKEN_EXPIRED text.
 * The part before the colon is a namespace, which EndedSession has to list in useTranslation.
 */
const REASONS: Partial<Record<LogoutReason, TextKey>> = {
  session_revoked: "common:apiErrors.SESSION_REVOKED",
  organization_removed_from_all: "organization:membership.removedFromAllTitle",
};
