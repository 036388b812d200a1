/*
 * Lets a person choose whom to add to a conversation and sends the choice through the store. The
 * choices live here: PeoplePicker gets them and reports the new list back, and add turns them into
 * members. While the request runs the dialog can't be closed; a failure shows inside it with the
 * choices kept, and success closes it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { idOfMember, isAgentMember, useMembers } from "../model/members.ts";
import { useIMStore } from "../useIMStore.ts";
import { type Choice, toMembers } from "./choices.ts";
import { PeoplePicker } from "./peoplePicker.tsx";

interface AddMembersDialogProps {
  conversation: IMConversation;
  onClose: () => void;
}

/** Brings people and agents into a group. In a project's conversation its people come and go with the project. */
export function AddMembersDialog({ conversation, onClose }: AddMembersDialogProps) {
  const { t } = useTranslation("kivchat");
  // The project and the external flag decide what the picker offers. An ordinary group with one
  // agent in it offers people and agents but no contacts; a project's conversation that isn't
  // external offers agents only.
  const { id, organization_id: organizationId, space_id: projectId, is_external: isExternal } = conversation;
  // Serves twice: the picker learns who is present already, and an agent among them rules out
  // contacts.
  const members = useMembers(id);
  const [choices, setChoices] = useState<readonly Choice[]>([]);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");

  const add = async () => {
    setBusy(true);
    // Takes away the message of an earlier attempt, which would otherwise stand there during the
    // new one.
    setError("");
    try {
      await useIMStore.getState().addConversationMembers(id, toMembers(choices));
      toast.success(t("memberAdded", "已添加成员"));
      onClose();
    } catch (failure) {
      setError(failureText(failure, t("addMemberFailed", "添加成员失败，请稍后重试")));
      // Only a failure unlocks the dialog. After success it stays locked until its opener takes it
      // away, so the same choice can't be sent twice.
      setBusy(false);
    }
  };
  return (
    <Dialog open onOpenChange={() => !isBusy && onClose()}>
      <DialogContent className="max-w-[440px]" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t("addMembers", "添加成员")}</DialogTitle>
        </DialogHeader>
        <PeoplePicker
          organizationId={organizationId}
          choices={choices}
          onChange={setChoices}
          present={members.map(idOfMember)}
          offersPeople={!projectId}
          offersAgents={!isExternal}
          offersContacts={!projectId && !members.some(isAgentMember)}
        />
        {error && <StatusNotice tone="danger" description={error} />}
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {t("cancel", "取消")}
          </Button>
          <Button
            variant="primary"
            disabled={choices.length === 0}
            loading={isBusy}
            onClick={() => void add()}
          >
            {t("addMember", "添加成员")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
