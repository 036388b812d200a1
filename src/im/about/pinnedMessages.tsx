/*
 * Lists a conversation's pinned messages as rows, in the order in which usePinnedMessages gives
 * them and without a limit. Pressing one jumps to that message, by the conversation id that the
 * message itself carries.
 */
import { Pin } from "lucide-react";
import { useTranslation } from "react-i18next";
import { jumpToMessage } from "../actions/jump.ts";
import type { IMConversation } from "../model/conversations.ts";
import { getIMMessageKey } from "../model/messages.ts";
import { pinnedMessageSummary } from "../pins/summary.ts";
import { usePinnedMessages } from "../pins/usePinnedMessages.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { AboutSection } from "./section.tsx";

export function PinnedMessages({ conversation }: { conversation: IMConversation }) {
  const { t } = useTranslation("kivchat");
  const pinned = usePinnedMessages(conversation.id);
  // Without this the heading would stand over an empty section.
  if (pinned.length === 0) return null;
  return (
    <AboutSection title={t("pinnedMessages", "置顶")}>
      {pinned.map((message) => (
        <SidebarRow
          key={getIMMessageKey(message)}
          leading={<Pin />}
          label={pinnedMessageSummary(message, t)}
          onClick={() => void jumpToMessage(message.conversation_id, message.id)}
          className="-mx-2 w-[calc(100%+16px)]"
        />
      ))}
    </AboutSection>
  );
}
