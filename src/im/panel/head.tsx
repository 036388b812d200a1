/*
 * Draws the bar above a conversation: its name, who is in it, the switch between its tabs and the
 * button for its details. It keeps no state of its own: the chosen tab and whether the details are
 * open come in as props, and clicks go back through onTab and onAbout. The two small components
 * below it read the members themselves, and are mounted only for external conversations and for
 * groups.
 */
import { PanelRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { type IMConversation, isGroup } from "../model/conversations.ts";
import { countMembersByKind, externalOrganizationLabel, useMembers } from "../model/members.ts";
import { useConversationName } from "../useConversations.ts";
import { CONTENT_TABS, type ContentTab } from "./contentTabs.ts";

export const MESSAGES_TAB = "messages";
const MESSAGES = { id: MESSAGES_TAB, label: "kivchat:contentFilterMessages" } as const;

interface ConversationHeadProps {
  conversation: IMConversation;
  tab: string;
  onTab: (tab: string) => void;
  isAboutOpen: boolean;
  onAbout: () => void;
}

/** Whose conversation it is, and what of it shows. */
export function ConversationHead({ conversation, tab, onTab, isAboutOpen, onAbout }: ConversationHeadProps) {
  const { t } = useTranslation("kivchat");
  const name = useConversationName(conversation);
  // The messages come first and belong to every conversation. A tab without isIn yields undefined
  // here and so counts as present: a group gets messages, documents and files, a conversation of
  // two that isn't external gets the tasks as well.
  const tabs: readonly Pick<ContentTab, "id" | "label">[] = [
    MESSAGES,
    ...CONTENT_TABS.filter(({ isIn }) => isIn?.(conversation) ?? true),
  ];
  return (
    <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-3 pl-5">
      <h2 className="min-w-0 truncate text-lg font-semibold" title={name}>
        {name}
      </h2>
      {conversation.is_external && <Outsiders conversationId={conversation.id} />}
      <span className="min-w-0 flex-1 truncate text-muted">
        {isGroup(conversation) && <WhoIsHere conversation={conversation} />}
      </span>
      {tabs.length > 1 && (
        <SegmentedControl
          aria-label={t("contentFilterAria", "筛选会话内容")}
          value={tab}
          onValueChange={onTab}
          options={tabs.map(({ id, label }) => ({ value: id, label: t(label) }))}
        />
      )}
      <IconButton label={t("chatInfo", "会话信息")} pressed={isAboutOpen} onClick={onAbout}>
        <PanelRight size={16} />
      </IconButton>
    </header>
  );
}

/**
 * The badge stands on its own as long as the members yield no label for the other organisation.
 */
function Outsiders({ conversationId }: { conversationId: string }) {
  const { t } = useTranslation("kivchat");
  const from = externalOrganizationLabel(useMembers(conversationId));
  const label = t("externalContacts.external", "外部");
  return (
    <>
      <Badge>{label}</Badge>
      {from && (
        // the name comes first where there is little room
        <span className="hidden max-w-60 shrink-0 truncate text-muted @2xl:inline" title={from}>
          {from}
        </span>
      )}
    </>
  );
}

function WhoIsHere({ conversation }: { conversation: IMConversation }) {
  const { t } = useTranslation("kivchat");
  const members = useMembers(conversation.id);
  const { human, agent } = countMembersByKind(members);
  // An empty list shows nothing rather than a count of zero people. The check stands after the
  // hooks, which have to run in the same order on each render.
  if (members.length === 0) return null;
  // Three people and two agents give both numbers; three people alone give only theirs. The second
  // text passes its number as "count", the name by which i18next chooses plural forms.
  return agent > 0
    ? t("memberBreakdown", "人员：{{humans}} · Agent：{{agents}}", { humans: human, agents: agent })
    : t("memberBreakdownHumanOnly", "人员：{{count}}", { count: human });
}
