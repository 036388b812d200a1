/*
 * Offers a menu of recent conversations, put together from the chat sessions, the places visited
 * and the spaces. The sessions are narrowed to the current organisation and sorted, then those
 * visited last are moved to the front. Choosing one enters it in its own space and then puts the
 * focus into its composer.
 */
import { History } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { inSessionOrder } from "#src/chat/runtime/sessionOrder.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { SessionStatusIcon } from "#src/chat/sessions/sessionStatusIcon.tsx";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { usePlacesStore } from "../places.ts";
import { recentFirst } from "./recentFirst.ts";

/** The conversations that the person was in last, whichever workspace they belong to. */
export function RecentTasks() {
  const { t } = useTranslation("chat");
  return (
    <Menu>
      <MenuTrigger>
        <IconButton label={t("panel.recentSessions", "最近对话")}>
          <History size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent className="max-w-96">
        <Entries />
      </MenuContent>
    </Menu>
  );
}

/**
 * Focuses the composer only if entering worked. The space is taken from the session, not from the
 * current selection, so a conversation in another workspace opens there.
 */
async function goOnIn({ id, space_id }: ChatSession) {
  const isThere = await enterChatSession(space_id, id);
  // the menu gives the keyboard back to its button first
  if (isThere) requestAnimationFrame(() => chatActions().focusComposer(id));
}

/** The menu's entries, worked out only while it is open. */
function Entries() {
  const { t } = useTranslation("chat");
  const sessionsBySpaceId = useChatStore((state) => state.sessionsBySpaceId);
  const places = usePlacesStore((state) => state.places);
  const spaces = useSpaceStore((state) => state.spaces);
  // Places without a session yield an empty list, which flatMap drops: s1, none, s2 becomes s1,
  // s2. The order of the places is kept, and recentFirst takes the end as the latest.
  const visited = places.flatMap((place) => ("sessionId" in place && place.sessionId) || []);
  // A space that isn't in the store gives undefined, and the entry then simply has no workspace
  // name.
  const workspaceOf = ({ space_id }: ChatSession) => spaces.find(({ id }) => id === space_id)?.name;
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  // Other organisations' sessions have to go before recentFirst cuts the list to ten, or they
  // would use up places in it.
  const sessions = Object.values(sessionsBySpaceId)
    .flat()
    .filter((session) => session.organization_id === organizationId);
  // Sorted beforehand because recentFirst leaves the unvisited ones as they stand. With 3 visited
  // and 20 others, the 3 come first and the first 7 of the sorted others follow.
  const recent = recentFirst(inSessionOrder(sessions), visited);
  if (recent.length === 0)
    return <p className="px-2 py-1.5 text-muted">{t("sessionList.noTasks", "还没有任务")}</p>;
  return (
    <MenuEntries
      entries={recent.map((session) => ({
        label: session.title || t("panel.newChat", "新任务"),
        icon: <SessionStatusIcon session={session} />,
        suffix: <span className="text-faint">{workspaceOf(session)}</span>,
        onSelect: () => void goOnIn(session),
      }))}
    />
  );
}
