/*
 * Lists the conversations a message can be copied to, sends the copy to the one picked, marks that
 * row as done and closes shortly after. useForwardTargets supplies the rows, while mayGoOutside
 * decides whether conversations with outsiders are among them. Sending and the pause after it both
 * block further picks, so one opening makes at most one successful copy.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { newId } from "#protocol/ids.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { isGroup } from "../model/conversations.ts";
import type { IMMessage, IMMessageMetadata } from "../model/messages.ts";
import { IMAvatar } from "../people/avatar.tsx";
import { useExternalContacts } from "../people/externalContacts.ts";
import { PickDialog } from "../pickers/pickDialog.tsx";
import { sendOnce } from "../sendTo/sendOnce.ts";
import { useIMStore } from "../useIMStore.ts";
import { mayGoOutside } from "./allowed.ts";
import { useForwardTargets } from "./forwardTargets.ts";

const log = createLogger("KivChat");
/** How long the dialog stays after sending: long enough to see where the message went. */
const SENT_MS = 600;

export interface IMForwardDialogProps {
  isOpen: boolean;
  onClose: () => void;
  message: IMMessage;
}

/** Says the same in another conversation, and who said it first. */
export function IMForwardDialog({ isOpen, onClose, message }: IMForwardDialogProps) {
  const { t } = useTranslation("kivchat");
  const [search, setSearch] = useState("");
  const [isSending, setSending] = useState(false);
  // The conversation that got the copy. It marks the row and keeps the list busy until the dialog
  // closes.
  const [sentTo, setSentTo] = useState<string | null>(null);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  // If the dialog is unmounted during the pause, the timer must not call onClose afterwards.
  useEffect(() => () => clearTimeout(closing.current), []);

  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  const conversations = useIMStore((state) => state.conversations);
  const isForAll = mayGoOutside(message);
  // The organisation's id is passed on only while the dialog is open and the message may go
  // outside; external contacts serve no purpose otherwise.
  const { data: external } = useExternalContacts(isOpen && isForAll ? (organizationId ?? "") : "");
  const targets = useForwardTargets(conversations, organizationId, search, isForAll, external?.contacts);

  // Serves both the person and the timer. Clearing the timer first keeps a dialog closed by hand
  // within the 600 ms from being closed a second time, perhaps after it was opened again.
  const close = () => {
    clearTimeout(closing.current);
    setSearch("");
    setSentTo(null);
    onClose();
  };
  async function forwardTo(conversationId: string): Promise<void> {
    // sentTo covers the pause after success, when isSending is false again but the dialog is still
    // there.
    if (isSending || sentTo) return;
    setSending(true);
    try {
      // Each pick gets a new request id, so trying again after a failure counts as a request of
      // its own.
      const isSent = await sendOnce({
        clientRequestId: newId(),
        convId: conversationId,
        content: message.content,
        messageType: message.message_type,
        metadata: pickForwardableMetadata(message),
      });
      // A refusal comes back as a value and not as an exception; throwing brings it to the same
      // log entry and toast as other failures.
      if (!isSent) throw new Error("The copy was refused.");
      setSentTo(conversationId);
      closing.current = setTimeout(close, SENT_MS);
    } catch (error) {
      log.error("Forward failed:", error);
      toast({ title: t("forwardFailed", "转发失败，请稍后重试"), variant: "destructive" });
    }
    // Frees the rows after a failure, so that another pick is possible. After success sentTo goes
    // on blocking them.
    setSending(false);
  }

  return (
    <PickDialog
      open={isOpen}
      onClose={close}
      title={t("forwardTo", "转发给")}
      search={search}
      onSearch={setSearch}
      searchLabel={t("forwardSearch", "搜索会话")}
      emptyText={t("noConversations", "暂无会话")}
      rows={targets.map(({ conversation, displayName, avatarUrl, peerOrganizationName }) => {
        const { id, dm_peer_user_id: peerId, member_count: count, is_external: isExternal } = conversation;
        const group = isGroup(conversation);
        const kind = group ? t("group", "群组") : t("dm", "私信");
        // Used for direct conversations only: the other side's organisation, or a general word
        // while its name isn't known. A group shows its member count instead, so 12 members give
        // "群组 · 12".
        const where = isExternal && (peerOrganizationName || t("externalContacts.external", "外部"));
        // A conversation without a name is still listed, under its kind.
        const name = displayName || kind;
        return {
          id,
          icon: (
            <IMAvatar
              name={name}
              seed={(group ? conversation.name : peerId) || id}
              imageUrl={avatarUrl}
              group={group}
              size={28}
              className="self-center"
            />
          ),
          name,
          about: [kind, group ? count : where].filter(Boolean).join(" · "),
          isDone: id === sentTo,
        };
      })}
      isBusy={isSending || sentTo !== null}
      onPick={(id) => void forwardTo(id)}
    />
  );
}

/** What the copy shows until the server has made it. */
function pickForwardableMetadata(message: IMMessage): Partial<IMMessageMetadata> {
  // Fields are picked by name so that what belongs to the original alone, such as message_ref,
  // isn't copied. A file size of 0 is kept, while image dimensions go only as a pair.
  const { file_id, file_name, file_size, file_type, image_width, image_height, card } = message.metadata;
  // The source may be absent from the loaded conversations; its name is then empty. Forwarding a
  // copy names that copy as the original, since its own forwarded_from isn't picked. Having
  // forwarded_from also rules out editing in allowedActions.
  const source = useIMStore.getState().conversations.find(({ id }) => id === message.conversation_id);
  return {
    ...(file_id && { file_id }),
    ...(file_name && { file_name }),
    ...(file_size !== undefined && { file_size }),
    ...(file_type && { file_type }),
    ...(image_width && image_height && { image_width, image_height }),
    ...(card && { card }),
    forwarded_from: {
      original_message_id: message.id,
      original_conversation_id: message.conversation_id,
      original_conversation_name: source?.name ?? "",
      original_sender_id: message.sender_id,
      original_sender_name: message.sender_name,
    },
  };
}
