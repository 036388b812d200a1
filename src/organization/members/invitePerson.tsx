/*
 * Invites one person by email, phone or user id through a single form, whose texts, check, tidying
 * and request come from a table with one entry for each way. The parent owns the typed text; the
 * form itself only remembers how the sending went. Submitting checks the text, sends it and
 * empties the field for the next person. A failure is shown at the field, unless billing offers a
 * way out of it: then it gets a notice of its own.
 */
import { type FormEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { isEmailAddress, isMainlandMobileNumber, tidyPhoneNumber } from "#src/accounts/accountForms.ts";
import { OrganizationInvitationApi } from "#src/accounts/invitationApi.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { failureText, errorCodeOf } from "#src/services/failureText.ts";
import { billingWayOut } from "#src/shell/billingToast.ts";
import { RefusalNotice } from "#src/shell/refusalNotice.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter } from "#src/ui/dialog.tsx";
import { Field, Input, type InputProps } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { RoleField, type RoleFieldProps } from "./roleField.tsx";

/**
 * The dialog makes one tab panel for each of these. A new way also needs an entry in WAYS, which
 * the type checker demands.
 */
export const PERSONAL_WAYS = ["email", "phone", "direct"] as const;
export type PersonalWay = (typeof PERSONAL_WAYS)[number];

export interface InvitePersonProps extends RoleFieldProps {
  way: PersonalWay;
  organizationId: string;
  /**
   * The text as it was typed, neither trimmed nor checked. As the parent holds it, it can outlast
   * this form.
   */
  value: string;
  onChange: (value: string) => void;
  onInvited: () => void;
  onClose: () => void;
}

/** Invites the one person behind an address, a number or an id. */
export function InvitePerson({
  way,
  organizationId,
  value,
  onChange,
  onInvited,
  onClose,
  ...roleField
}: InvitePersonProps) {
  const { t } = useTranslation("settings");
  const { labelKey, placeholderKey, hintKey, problemOf, invite, tidy, input } = WAYS[way];
  const field = useRef<HTMLInputElement>(null);
  const [isSending, setIsSending] = useState(false);
  // Holds the finished sentence for the field, not its key.
  const [problem, setProblem] = useState("");
  // The tidied text of the last success. It also turns the button for cancelling into one that
  // says done.
  const [invited, setInvited] = useState("");
  /** The plan has no place left: nothing in the field could mend that. */
  const [refusal, setRefusal] = useState<unknown>(null);

  /** Says what is wrong, and leads back to the field in which it can be mended. */
  const refuse = (text: string) => {
    setProblem(text);
    field.current?.focus();
  };
  const send = async (event: FormEvent) => {
    event.preventDefault();
    // A form can be submitted again from the keyboard while a request is running; this ignores it,
    // so that nobody is invited twice.
    if (isSending) return;
    // Earlier results go before the check, so a new problem never stands beside the success of the
    // person before.
    setInvited("");
    setRefusal(null);
    // The check comes before anything is sent and gets the raw text. Blanks alone count as nothing
    // typed.
    const wrongKey = problemOf(value);
    if (wrongKey) return refuse(t(wrongKey));
    setProblem("");
    setIsSending(true);
    try {
      // Kept apart from the field, which is emptied below while the notice still needs the name. A
      // typed " 42 " is sent and shown as "42".
      const person = tidy(value);
      await invite(organizationId, person, roleField.role);
      setInvited(person);
      // Happens only after success: when sending fails, the text stays in the field to be mended.
      onChange("");
      onInvited();
    } catch (error) {
      // Here the focus doesn't go back to the field, as another text wouldn't help. Everything
      // else becomes a problem at the field.
      if (billingWayOut(error)) setRefusal(error);
      else
        refuse(
          errorCodeOf(error) === "ALREADY_MEMBER"
            ? t("invite.alreadyMember", "对方已经是组织成员")
            : failureText(error, t("invite.sendFailed")),
        );
    }
    // Reached after success and failure. The early return above needs no reset, since sending
    // hasn't begun there.
    setIsSending(false);
  };

  return (
    <form noValidate onSubmit={(event) => void send(event)} className="flex flex-col gap-4">
      <Field label={t(labelKey)} hint={t(hintKey)} error={problem}>
        <Input
          ref={field}
          {...input}
          autoComplete="off"
          spellCheck={false}
          value={value}
          readOnly={isSending}
          placeholder={placeholderKey && t(placeholderKey)}
          onChange={({ target }) => {
            onChange(target.value);
            // The complaint was about the text before this change, so it goes with the first
            // keystroke.
            setProblem("");
          }}
        />
      </Field>
      <RoleField {...roleField} disabled={isSending} />
      {refusal !== null && (
        <RefusalNotice failure={refusal} otherwise={t("invite.sendFailed")} onLeave={onClose} />
      )}
      {invited && (
        <StatusNotice
          tone="success"
          size="sm"
          description={t("invite.invited", "已邀请 {{name}}", { name: invited })}
        />
      )}
      <DialogFooter>
        <Button onClick={onClose}>{invited ? t("invite.done") : t("invite.cancel")}</Button>
        <Button type="submit" variant="primary" loading={isSending}>
          {t("invite.sendInvite")}
        </Button>
      </DialogFooter>
    </form>
  );
}

/**
 * What sets one way of inviting apart from the others; the form has no branches of its own for
 * them.
 */
interface Way {
  labelKey: TextKey;
  placeholderKey?: TextKey;
  hintKey: TextKey;
  /** The key of what is wrong with the typed text. */
  problemOf(text: string): TextKey | undefined;
  /** Tidies what was typed for being sent. */
  tidy(text: string): string;
  /**
   * All three requests must fit this signature, because the form calls them alike with the
   * organisation, the person and the role.
   */
  invite: typeof OrganizationInvitationApi.createEmailInvitation;
  /**
   * Spread before the form's own props, so it can set the type but can't replace the value or the
   * read-only state.
   */
  input?: Partial<InputProps>;
}

const trimmed = (text: string) => text.trim();

/**
 * Stands below the component but is filled when the module loads, before anything renders. The
 * keys name their namespace, since some of the texts come from outside the settings.
 */
const WAYS: Record<PersonalWay, Way> = {
  email: {
    labelKey: "settings:invite.emailLabel",
    placeholderKey: "settings:invite.emailPlaceholder",
    hintKey: "settings:invite.emailHint",
    problemOf(text) {
      if (!text.trim()) return "settings:invite.emailRequired";
      return isEmailAddress(text) ? undefined : "auth:loginForm.errors.emailInvalid";
    },
    tidy: trimmed,
    invite: OrganizationInvitationApi.createEmailInvitation,
    input: { type: "email" },
  },
  phone: {
    labelKey: "settings:invite.phoneLabel",
    hintKey: "settings:invite.phoneWaitsHint",
    problemOf(text) {
      if (!text.trim()) return "settings:invite.phoneRequired";
      return isMainlandMobileNumber(text) ? undefined : "auth:loginForm.errors.phoneInvalid";
    },
    tidy: tidyPhoneNumber,
    invite: OrganizationInvitationApi.createPhoneInvitation,
    input: { type: "tel" },
  },
  direct: {
    labelKey: "settings:invite.userIdLabel",
    placeholderKey: "settings:invite.userIdPlaceholder",
    hintKey: "settings:invite.userIdHint",
    // Asks only that something was typed; whether the id belongs to somebody is left to the
    // request.
    problemOf: (text) => (text.trim() ? undefined : "organization:members.errors.userIdRequired"),
    tidy: trimmed,
    invite: OrganizationInvitationApi.createDirectInvitation,
  },
};
