/*
 * Offers the ways to send something other than typed words: files from the device, and a menu
 * whose entries open a picker each. Files are put with the conversation's pending files, while a
 * document, contact or prompt becomes a card that is sent as a message of its own at once. Sharing
 * a task is left to its own picker, which gets the conversation. One piece of state says which
 * picker is open, and choosing something ends in onChosen.
 */
import { ContactRound, FileText, Paperclip, Plus, ScrollText, SquareCheckBig } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE, type MessageCard } from "#protocol/api/im.ts";
import { IconButton } from "#src/ui/button.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { contactCard } from "../model/cards.ts";
import { type IMConversation, isGroup } from "../model/conversations.ts";
import { offerCardAccess } from "../pickers/offerCardAccess.ts";
import { ContactCardPicker } from "../pickers/contactCardPicker.tsx";
import { PromptComposeDialog } from "../pickers/promptComposeDialog.tsx";
import { ResourceSharePicker } from "../pickers/resourceSharePicker.tsx";
import { useConversationName } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { addPendingFiles } from "./files.ts";

/**
 * Not loaded together with the buttons; it is rendered only once the task entry is chosen.
 */
const SessionSharePicker = late(() => import("../shares/sessionSharePicker.tsx"));

interface AttachButtonsProps {
  conversation: IMConversation;
  /** Called when something was chosen: people go on writing. */
  onChosen: () => void;
}

/** What goes along with words, or in their place. */
export function AttachButtons({ conversation, onChosen }: AttachButtonsProps) {
  const { t } = useTranslation("kivchat");
  const { id: conversationId, organization_id: organizationId } = conversation;
  const files = useRef<HTMLInputElement>(null);
  // One value for all pickers, so two can't be open together; null means none.
  const [picker, setPicker] = useState<"resource" | "contact" | "prompt" | "task" | null>(null);
  // Used for one-to-one conversations only, but a hook must run on each render.
  const name = useConversationName(conversation);
  const close = () => setPicker(null);
  // it shows at once, and its row says when it couldn't be sent
  const send = async (card: MessageCard) => {
    // Not awaited, so onChosen runs before the server has answered.
    void useIMStore
      .getState()
      .sendMessage({ convId: conversationId, messageType: MESSAGE_TYPE.CARD, metadata: { card } });
    onChosen();
  };
  return (
    <>
      <input
        ref={files}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // Copied into an array first: the input's FileList is live, and clearing the value below
          // would empty it.
          addPendingFiles(conversationId, [...(target.files ?? [])]);
          // the same file may be chosen again
          target.value = "";
          onChosen();
        }}
      />
      <IconButton label={t("attachFile", "添加附件")} onClick={() => files.current!.click()}>
        <Paperclip size={15} strokeWidth={1.75} />
      </IconButton>
      <Menu>
        <MenuTrigger>
          <IconButton label={t("attachMore", "更多附件选项")}>
            <Plus size={15} strokeWidth={1.75} />
          </IconButton>
        </MenuTrigger>
        <MenuContent side="top">
          <MenuEntries
            entries={[
              // nobody outside could open it
              !conversation.is_external && {
                label: t("attachCloudFile", "云文档"),
                icon: <FileText />,
                // Choosing an entry only opens the picker; the card is sent when the picker
                // reports a choice.
                onSelect: () => setPicker("resource"),
              },
              !isGroup(conversation) &&
                !conversation.is_external && {
                  label: t("shareSession", "共享任务"),
                  icon: <SquareCheckBig />,
                  onSelect: () => setPicker("task"),
                },
              // who else belongs to the organisation is nobody else's business
              !conversation.is_external && {
                label: t("shareContact", "发送名片"),
                icon: <ContactRound />,
                onSelect: () => setPicker("contact"),
              },
              {
                label: t("sendPrompt", "发送指令"),
                icon: <ScrollText />,
                // The one entry without a condition, so the menu isn't empty in a conversation
                // with people outside either.
                onSelect: () => setPicker("prompt"),
              },
            ]}
          />
        </MenuContent>
      </Menu>
      <ResourceSharePicker
        isOpen={picker === "resource"}
        onClose={close}
        organizationId={organizationId}
        onPick={async (card) => {
          // Closed before the wait, which lasts until access is settled. When the answer is no,
          // nothing is sent, but people still go back to writing.
          close();
          if (await offerCardAccess(card, { conversationIds: [conversationId] })) await send(card);
          else onChosen();
        }}
      />
      <ContactCardPicker
        isOpen={picker === "contact"}
        onClose={close}
        organizationId={organizationId}
        onPick={(member) => send(contactCard(member))}
      />
      {picker === "task" && (
        <LateParts>
          <SessionSharePicker conversation={conversation} onClose={close} onShared={onChosen} />
        </LateParts>
      )}
      <PromptComposeDialog
        isOpen={picker === "prompt"}
        onClose={close}
        onSend={(_prompt, card) => void send(card)}
        {...(!isGroup(conversation) && { recipientName: name })}
      />
    </>
  );
}
