/*
 * Shows the form that makes a group from chosen people and an optional name. The picker's choices
 * are sorted into users, external contacts and agents on submit, and the store then creates the
 * conversation and activates it. Success closes the dialog and then tells the parent; failure
 * keeps it open with everything that was entered, so the person can press again.
 */
import { type FormEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { IM_LIMITS } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { RefusalNotice } from "#src/shell/refusalNotice.tsx";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { focusField } from "../composer/focusField.ts";
import { useIMStore } from "../useIMStore.ts";
import { type Choice, toMembers } from "./choices.ts";
import { PeoplePicker } from "./peoplePicker.tsx";

interface CreateConversationDialogProps {
  organizationId: string;
  /**
   * The dialog is rendered with open fixed to true, so it goes away only when the parent stops
   * rendering it in answer to this call.
   */
  onClose: () => void;
  /**
   * Runs after onClose, and only when the group was made; cancelling calls onClose alone.
   */
  onMade?: () => void;
}

/** Makes a group. */
export function CreateConversationDialog({ organizationId, onClose, onMade }: CreateConversationDialogProps) {
  const { t } = useTranslation("kivchat");
  const [choices, setChoices] = useState<readonly Choice[]>([]);
  const [name, setName] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<unknown>(null);
  // a second press after a lost answer finds the same group
  const [requestId] = useState(newId);
  // Tells a close after success from a cancel. A ref does, because the value is read only in the
  // close handler and nothing drawn depends on it.
  const isMade = useRef(false);

  const create = async (event: FormEvent) => {
    event.preventDefault();
    // The handler checks for itself, besides the disabled and loading states of the button.
    if (isBusy || choices.length === 0) return;
    setBusy(true);
    setFailure(null);
    // A user u1 and an agent a1 with workspace w1 become user_ids ["u1"], an empty contact list
    // and one agent entry that pairs a1 with w1.
    const { user_ids, external_contact_ids, agents } = toMembers(choices);
    try {
      await useIMStore.getState().createConversationAndActivate({
        organizationId,
        kind: "group",
        memberIds: user_ids,
        externalContactIds: external_contact_ids,
        agents,
        groupName: name,
        clientRequestId: requestId,
      });
      // Must be set before onClose, since closing runs onCloseAutoFocus, which moves the focus to
      // the message field only if this is true.
      isMade.current = true;
      onClose();
      onMade?.();
    } catch (error) {
      setFailure(error);
      // Busy is cleared on failure only. After success it stays set, so the closing form can't be
      // submitted again.
      setBusy(false);
    }
  };
  return (
    <Dialog open onOpenChange={() => !isBusy && onClose()}>
      <DialogContent className="max-w-[440px]" onCloseAutoFocus={() => isMade.current && focusField()}>
        <form onSubmit={(event) => void create(event)} className="flex flex-col gap-4">
          <DialogHeader>
            <DialogTitle>{t("createGroup", "创建群组")}</DialogTitle>
            <DialogDescription>{t("createGroupDescription", "选择成员，并为群组命名")}</DialogDescription>
          </DialogHeader>
          <PeoplePicker
            organizationId={organizationId}
            choices={choices}
            onChange={setChoices}
            present={[accounts().userId() ?? ""]}
          />
          <Field label={t("groupNameLabel", "群组名称")} hint={t("groupNameHint", "留空则使用成员姓名")}>
            <Input value={name} maxLength={IM_LIMITS.name} onChange={({ target }) => setName(target.value)} />
          </Field>
          {failure !== null && (
            <RefusalNotice
              failure={failure}
              otherwise={t("createFailed", "创建会话失败，请稍后重试")}
              onLeave={onClose}
            />
          )}
          <DialogFooter>
            <Button disabled={isBusy} onClick={onClose}>
              {t("cancel", "取消")}
            </Button>
            <Button type="submit" variant="primary" disabled={choices.length === 0} loading={isBusy}>
              {t("create", "创建")}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
