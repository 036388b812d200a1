/*
 * Asks whether to leave a group, under the conversation's name, and leaves it on confirmation. It
 * is open for as long as it is mounted, so its parent shows and hides it through onClose.
 */
import { useTranslation } from "react-i18next";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { useOwnActions } from "../sidebar/ownActions.ts";
import { useConversationName } from "../useConversations.ts";

interface LeaveDialogProps {
  conversation: IMConversation;
  onClose: () => void;
}

export function LeaveDialog({ conversation, onClose }: LeaveDialogProps) {
  const { t } = useTranslation("kivchat");
  const { leave } = useOwnActions(conversation);
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={t("leaveGroupConfirm", "退出此群组吗？")}
      description={useConversationName(conversation)}
      confirmText={t("leaveGroup", "退出群组")}
      variant="destructive"
      onConfirm={async () => {
        // A failed leave comes back as a falsy result; throwing makes onConfirm reject instead of
        // resolving as if it had worked.
        if (!(await leave())) throw new Error("The group could not be left.");
      }}
    />
  );
}
