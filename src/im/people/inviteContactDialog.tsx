/*
 * Runs a form in two steps with a single submit button. The first submit looks up the phone number
 * and keeps the user id it yields; this brings up the note field and turns the button into one
 * that sends. The second submit invites that id, switches the contacts view to the outgoing tab,
 * starts a reload and closes the dialog. A failure in either step leaves the dialog open with a
 * message, and what was typed stays.
 */
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { EXTERNAL_CONTACT, IM_LIMITS } from "#protocol/api/im.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useContactsView } from "./contactsView.ts";
import { reloadExternalContacts } from "./externalContacts.ts";

const log = createLogger("ExternalContacts");

interface InviteContactDialogProps {
  organizationId: string;
  onClose: () => void;
}

/** Finds somebody of another organisation by their number, and asks them. Who it is shows once they accept. */
export function InviteContactDialog({ organizationId, onClose }: InviteContactDialogProps) {
  const { t } = useTranslation("kivchat");
  const [phone, setPhone] = useState("");
  // Decides the step: null means the number has yet to be looked up, an id means it was found. It
  // belongs to the number now in the field and must not outlive a change to it.
  const [foundId, setFoundId] = useState<string | null>(null);
  const [note, setNote] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");

  const discover = async () => {
    try {
      const body = { organization_id: organizationId, phone: phone.trim() };
      const { user_id: userId } = await apiService.call(EXTERNAL_CONTACT.DISCOVER, { body });
      setFoundId(userId);
    } catch (failure) {
      // Logs the length of the number and not the number itself, which is personal.
      log.warn("Failed to discover external contact", organizationId, phone.trim().length);
      // Anything but an ApiError counts as 0, which matches neither 409 nor 404 and so ends in
      // failureText.
      const status = failure instanceof ApiError ? failure.status : 0;
      const notFound = t("externalContacts.errors.notFound", "未找到此账号");
      if (status === 409) setError(t("externalContacts.errors.selfContact", "不能添加自己"));
      else setError(status === 404 ? notFound : failureText(failure, notFound));
    }
  };
  // Takes the id as an argument, so it can't run before a lookup has found somebody.
  const invite = async (userId: string) => {
    try {
      // A blank note is left out of the body altogether: spreading the empty string adds no key.
      const body = {
        organization_id: organizationId,
        user_id: userId,
        ...(note.trim() && { note: note.trim() }),
      };
      await apiService.call(EXTERNAL_CONTACT.INVITE, { body });
      toast.success(t("externalContacts.requested", "邀请已发送"));
      useContactsView.setState({ tab: "outgoing" });
      // Not awaited: the invitation has been sent by now, and closing needn't wait for the list.
      void reloadExternalContacts();
      onClose();
    } catch (failure) {
      log.warn("Failed to issue external contact invitation", organizationId);
      // foundId and the note are kept, so another submit tries the invitation again without a new
      // lookup.
      setError(failureText(failure, t("externalContacts.errors.requestFailed", "发送邀请失败，请稍后重试")));
    }
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Covers a submit that arrives while a request runs, and a field that holds nothing but
    // spaces.
    if (isBusy || !phone.trim()) return;
    setBusy(true);
    setError("");
    // Both functions catch their own failures, which is why the busy flag is cleared below without
    // a finally. Whoever lets one of them throw has to add it.
    await (foundId ? invite(foundId) : discover());
    setBusy(false);
  };
  return (
    <WritingDialog onClose={onClose} isWritten={note.trim() !== ""} isBusy={isBusy} className="max-w-[400px]">
      <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
        <DialogHeader>
          <DialogTitle>{t("externalContacts.add", "添加外部联系人")}</DialogTitle>
          <DialogDescription>
            {t("externalContacts.addHint", "输入对方完整的手机号。对方接受后，你们会看到彼此的姓名和组织。")}
          </DialogDescription>
        </DialogHeader>
        <Field
          label={t("externalContacts.phone", "手机号")}
          hint={foundId && t("externalContacts.found", "此号码已有账号")}
        >
          <Input
            type="tel"
            autoComplete="off"
            value={phone}
            onChange={({ target }) => {
              setPhone(target.value);
              // Any edit goes back to the lookup step. Otherwise the invitation would go to the
              // person of the earlier number.
              setFoundId(null);
            }}
          />
        </Field>
        {foundId && (
          <Field label={t("externalContacts.note", "附言（可选）")}>
            <Textarea
              value={note}
              rows={2}
              maxLength={IM_LIMITS.invitationNote}
              onChange={({ target }) => setNote(target.value)}
            />
          </Field>
        )}
        {error && <StatusNotice tone="danger" description={error} />}
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {t("cancel", "取消")}
          </Button>
          <Button type="submit" variant="primary" disabled={!phone.trim()} loading={isBusy}>
            {foundId ? t("externalContacts.request", "发送邀请") : t("externalContacts.find", "查找")}
          </Button>
        </DialogFooter>
      </form>
    </WritingDialog>
  );
}
