/*
 * Lets the user paste an invitation link and passes the token found in it to the caller, who reads
 * the invitation and reports back through isReading and error. The form remembers the text that
 * was last submitted, and shows a problem only while the field still holds exactly that text.
 */
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { findInvitationToken } from "../invitationLink.ts";

export interface LinkFormProps {
  isReading: boolean;
  /** Why the last link leads nowhere. */
  error: unknown;
  onSubmit: (token: string) => void;
  onClose: () => void;
}

/** Takes an invitation link, in whatever it was copied with. */
export function LinkForm({ isReading, error, onSubmit, onClose }: LinkFormProps) {
  const { t } = useTranslation("workspace");
  const kitTexts = useKitTexts();
  const [text, setText] = useState("");
  const [submitted, setSubmitted] = useState("");
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The token is searched for in the text as pasted, so words around the link needn't be removed
    // first.
    const token = findInvitationToken(text);
    if (token) onSubmit(token);
    // Remembered even when no token was found, since this is what brings up the message about an
    // invalid link.
    setSubmitted(text);
  };
  const problem = () => {
    // After "abc" was submitted without success, typing "abcd" hides the message, and going back
    // to "abc" shows it again. The caller's error belongs to the submitted link too, so it
    // disappears with the first edit in the same way.
    if (!submitted || text !== submitted) return undefined;
    if (!findInvitationToken(text)) return t("invitation.link.invalid", "这不是邀请链接，请粘贴完整的链接");
    return error ? failureText(error, t("invitation.accept.invalid")) : undefined;
  };
  return (
    <form onSubmit={submit} className="flex flex-col gap-4">
      <DialogHeader>
        <DialogTitle>{t("invitation.link.title", "通过邀请链接加入")}</DialogTitle>
        <DialogDescription>
          {t("invitation.link.description", "粘贴你收到的邀请链接，先看看是谁邀请你加入哪个组织。")}
        </DialogDescription>
      </DialogHeader>
      <Field label={t("invitation.link.label", "邀请链接")} error={problem()}>
        <Input
          value={text}
          autoComplete="off"
          spellCheck={false}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
      <DialogFooter>
        <Button onClick={onClose}>{kitTexts("common.cancel")}</Button>
        <Button type="submit" variant="primary" loading={isReading} disabled={!text.trim()}>
          {t("invitation.link.continue", "继续")}
        </Button>
      </DialogFooter>
    </form>
  );
}
