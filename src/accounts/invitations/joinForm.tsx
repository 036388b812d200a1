/*
 * Lets the user choose a nickname and accept or refuse one invitation, through callbacks that the
 * caller supplies. Submitting checks the name, then hands the work to answer.run, which runs
 * joinOrganization around the caller's accept and calls onDone once that resolves. The refusal
 * goes through the same answer, so its running state tells each button whether to spin or to be
 * disabled. Once the error says that the invitation is over, the field and both answers give way
 * to a close button, with a way into the organisation for somebody who is a member already.
 */
import { type FormEvent, useEffect, useId, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { JoinRequest } from "#protocol/api/organization.ts";
import { errorCodeOf } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter } from "#src/ui/dialog.tsx";
import { isFocusLost } from "#src/ui/focus.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import type { InvitationAnswer } from "../invitationApi.ts";
import { openOrganization } from "../openOrganization.ts";
import { type AnswerRun, InvitationFailure, isInvitationOver } from "./answering.tsx";
import { joinOrganization } from "./joining.ts";
import { InvitationNicknameInput, useInvitationNickname } from "./nickname.tsx";

export interface JoinFormProps {
  organizationId: string;
  answer: AnswerRun;
  /**
   * Gets an empty request when the chosen name equals the account's, and a trimmed nickname
   * otherwise.
   */
  accept: (join: JoinRequest) => Promise<InvitationAnswer>;
  /** The other button. */
  refusal: { label: string; run: () => Promise<void> };
  /** The user has joined, or has read that nobody can any more. */
  onDone: () => void;
}

/** The name to carry in the organisation, and the two answers to its invitation. */
export function JoinForm({ organizationId, answer, accept, refusal, onDone }: JoinFormProps) {
  const { t } = useTranslation("workspace");
  const kitTexts = useKitTexts();
  const form = useRef<HTMLFormElement>(null);
  const inputId = useId();
  const nickname = useInvitationNickname();
  const { running, error } = answer;
  // An error that doesn't end the invitation leaves the field and both buttons in place, so the
  // user can try again.
  const isOver = isInvitationOver(error);
  // Runs once after the first render, when the ref already holds the form, so later renders don't
  // pull the focus back.
  useEffect(() => takeFocusOfDialog(form.current), []);

  const join = (event: FormEvent) => {
    event.preventDefault();
    // The check also puts its problem under the field. With the account name "Ann", typing " Ann "
    // gives {}, which is truthy and goes on, while blanks alone give undefined and stop here.
    const request = nickname.check();
    if (!request || running) return;
    void answer.run("accept", async () => {
      // A rejection skips onDone, so the form stays open. The refusal has no such call here: its
      // run has to report the end itself.
      await joinOrganization(organizationId, () => accept(request));
      onDone();
    });
  };

  return (
    <form ref={form} onSubmit={join} className="flex flex-col gap-4">
      {!isOver && (
        <InvitationNicknameInput inputId={inputId} {...nickname.input} disabled={Boolean(running)} />
      )}
      {error !== undefined && (
        <InvitationFailure error={error} whatFailed={t("invitation.errors.respondFailed")} />
      )}
      <DialogFooter>
        {isOver ? (
          <>
            <Button onClick={onDone}>{kitTexts("common.close")}</Button>
            {errorCodeOf(error) === "ALREADY_MEMBER" && (
              <Button
                variant="primary"
                onClick={() => {
                  onDone();
                  void openOrganization(organizationId);
                }}
              >
                {t("invitation.accept.goToOrganization")}
              </Button>
            )}
          </>
        ) : (
          <>
            <Button
              loading={running === "refuse"}
              disabled={running === "accept"}
              onClick={() => answer.run("refuse", refusal.run)}
            >
              {refusal.label}
            </Button>
            <Button
              type="submit"
              variant="primary"
              loading={running === "accept"}
              disabled={running === "refuse"}
            >
              {running === "accept" ? t("invitation.accept.accepting") : t("invitation.accept.confirm")}
            </Button>
          </>
        )}
      </DialogFooter>
    </form>
  );
}

/** Takes the keyboard from a dialog that was open before there was anything to fill in, or from a field that has gone. */
function takeFocusOfDialog(form: HTMLFormElement | null): void {
  // Focus that is already on a control inside or outside the dialog stays there; only lost focus,
  // or focus on the dialog element itself, is taken.
  if (!isFocusLost() && !document.activeElement?.matches("[role=dialog]")) return;
  const field = form?.querySelector("input");
  field?.focus();
  // Selecting the prefilled name lets the first keystroke replace it. Without a form or an input
  // both calls do nothing.
  field?.select();
}
