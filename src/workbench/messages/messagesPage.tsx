import { MessagesSquare } from "lucide-react";
import { Activity, useCallback, useState } from "react";
import { useTranslation } from "react-i18next";
import { ContactsPage } from "#src/im/contactsPage.tsx";
import { isDetachedIMWindow } from "#src/im/detachedWindow.ts";
import { KivChatPanel } from "#src/im/kivChatPanel.tsx";
import { SidebarIMSection } from "#src/im/sidebarIMSection.tsx";
import { useConversations, useCurrentConversation } from "#src/im/useConversations.ts";
import { useIMStore } from "#src/im/useIMStore.ts";
import { messagesScopeKey } from "#src/shell/conversationScopes.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { SidebarColumn } from "../layout/sidebarColumn.tsx";
import { Stage } from "../layout/stage.tsx";
import { SHEET } from "../tasks/sheets.tsx";
import { BesideMessages } from "./besideMessages.tsx";

/** The width below which either the conversation shows, or what is open beside it. */
const LEAST_FOR_BOTH_PX = 760;

/** Conversations with people, and with their agents. */
export default function MessagesPage({ isInSight }: { isInSight: boolean }) {
  const { t } = useTranslation("kivchat");
  const conversation = useCurrentConversation();
  const hasAny = useConversations().length > 0;
  const showsContacts = useIMStore((state) => state.imSidebarView === "contacts");
  const [isNarrow, setNarrow] = useState(false);
  const noteWidth = useCallback((width: number) => setNarrow(width < LEAST_FOR_BOTH_PX), []);
  const beside = useTabScope(messagesScopeKey(conversation?.id ?? ""));
  // a window of their own leads elsewhere with all that isn't a message
  const hasSide = !showsContacts && !isDetachedIMWindow();
  const isCovered = isNarrow && hasSide && beside.activeKey !== null;
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>
        <SidebarColumn>
          <SidebarIMSection />
        </SidebarColumn>
      </Activity>
      <Stage isInSight={isInSight} onWidth={noteWidth}>
        <section className={cx(SHEET, "flex-1", isCovered && "hidden")}>
          {showsContacts ? (
            <ContactsPage />
          ) : conversation ? (
            <KivChatPanel conversationId={conversation.id} isInSight={isInSight && !isCovered} />
          ) : (
            <EmptyState
              className="m-auto"
              icon={<MessagesSquare size={28} strokeWidth={1.5} aria-hidden />}
              title={hasAny ? t("selectConversation", "选择一个会话") : t("welcome", "和同事聊聊吧")}
              action={
                !hasAny && (
                  <Button
                    variant="primary"
                    onClick={() => useIMStore.getState().setImSidebarView("contacts")}
                  >
                    {t("contacts", "通讯录")}
                  </Button>
                )
              }
            />
          )}
        </section>
        {conversation && hasSide && (
          <BesideMessages conversationId={conversation.id} isInSight={isInSight} isNarrow={isNarrow} />
        )}
      </Stage>
    </>
  );
}
