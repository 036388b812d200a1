import { Activity } from "react";
import { useTranslation } from "react-i18next";
import { KivChatPanel } from "#src/im/kivChatPanel.tsx";
import { MessagesSidebar } from "#src/im/messagesSidebar.tsx";
import { useCurrentConversation } from "#src/im/useConversations.ts";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { SidebarColumn } from "../layout/sidebarColumn.tsx";
import { Stage } from "../layout/stage.tsx";
import { SHEET } from "../tasks/sheets.tsx";

/** Conversations with people, and with their agents. */
export default function MessagesPage({ isInSight }: { isInSight: boolean }) {
  const { t } = useTranslation("kivchat");
  const conversation = useCurrentConversation();
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>
        <SidebarColumn>
          <MessagesSidebar />
        </SidebarColumn>
      </Activity>
      <Stage isInSight={isInSight}>
        <section className={cx(SHEET, "flex-1")}>
          {conversation ? (
            <KivChatPanel conversationId={conversation.id} isInSight={isInSight} />
          ) : (
            <EmptyState className="m-auto" title={t("selectConversation", "选择一个会话")} />
          )}
        </section>
      </Stage>
    </>
  );
}
