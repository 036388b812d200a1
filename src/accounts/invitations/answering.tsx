/*
 * Shared handling for answers to invitations: running one, remembering how it failed, and
 * explaining the failure. `useAnswer` keeps the raw error, and `InvitationFailure` later sorts it
 * by the code and status that `getInvitationErrorDetails` finds. The sets of codes decide whether
 * a retry makes sense and whether to advise asking for a new invitation.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { InvitationErrorCode } from "#protocol/api/organization.ts";
import type { Logger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { AuthDialog } from "../signIn/authDialog.tsx";
import { failureText } from "#src/services/failureText.ts";
import { getInvitationErrorDetails, isInvitationUnauthorizedError } from "./errorDetails.ts";

type Answer = "accept" | "refuse";

export interface AnswerRun {
  running: Answer | undefined;
  /** Why the last answer failed. */
  error: unknown;
  /**
   * Doesn't reject when the work fails; the failure goes to `error`. A step that must follow only
   * a success therefore belongs inside `work`.
   */
  run(answer: Answer, work: () => Promise<void>): Promise<void>;
}

export function useAnswer(log: Logger): AnswerRun {
  const [running, setRunning] = useState<Answer>();
  const [error, setError] = useState<unknown>();
  return {
    running,
    error,
    async run(answer, work) {
      setRunning(answer);
      // Removes the previous failure, so it doesn't stand beside a new attempt.
      setError(undefined);
      try {
        await work();
      } catch (failure) {
        log.warn(`${answer} failed:`, getInvitationErrorDetails(failure));
        setError(failure);
      }
      // Reached after a failure too, because the catch above doesn't throw again.
      setRunning(undefined);
    },
  };
}

/** Whether an invitation is over, so that trying once more can't help. */
export const isInvitationOver = (error: unknown): boolean =>
  OVER.has(getInvitationErrorDetails(error).errorCode);

/**
 * `satisfies` checks the codes against the protocol's type, while the set itself holds plain
 * strings, so that any code from a server can be looked up.
 */
const OVER = new Set<string>([
  "INVITATION_NOT_FOUND",
  "INVITATION_EXPIRED",
  "INVITATION_CANCELLED",
  "INVITATION_USED_UP",
  "INVITATION_ANSWERED",
  "INVITATION_NOT_FOR_YOU",
  "ALREADY_MEMBER",
] satisfies InvitationErrorCode[]);

/** Errors after which the sender can send an invitation again. */
const RENEWABLE = new Set(["INVITATION_EXPIRED", "INVITATION_CANCELLED", "INVITATION_USED_UP"]);

/** Says why an invitation could not be read or answered, and what helps. */
export function InvitationFailure({ error, whatFailed }: { error: unknown; whatFailed: string }) {
  const { t } = useTranslation(["workspace", "auth"]);
  const [isSigningIn, setSigningIn] = useState(false);
  // Comes before the other cases, because a missing sign-in can be helped right here, whatever the
  // state of the invitation.
  if (isInvitationUnauthorizedError(error))
    return (
      <>
        <StatusNotice
          tone="warning"
          description={t("invitation.accept.loginRequired")}
          actions={
            <Button size="small" onClick={() => setSigningIn(true)}>
              {t("auth:loginForm.actions.login")}
            </Button>
          }
        />
        <AuthDialog isOpen={isSigningIn} onClose={() => setSigningIn(false)} />
      </>
    );
  // INVITATION_EXPIRED gives a warning with the advice to ask the inviter again;
  // INVITATION_ANSWERED gives the warning alone; an error without a known code is shown as danger,
  // without advice.
  const isRenewable = RENEWABLE.has(getInvitationErrorDetails(error).errorCode);
  return (
    <StatusNotice
      tone={isInvitationOver(error) ? "warning" : "danger"}
      title={failureText(error, whatFailed)}
      description={isRenewable && t("invitation.accept.askAgain", "请联系邀请人重新发送邀请。")}
    />
  );
}
