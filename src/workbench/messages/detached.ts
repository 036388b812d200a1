import { takeFirstConversation } from "#src/im/detachedWindow.ts";
import { chooseConversation, MESSAGES, openMessages } from "#src/im/openMessages.ts";
import { isMessagesScopeKey } from "#src/shell/conversationScopes.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { fillWorkbenchPort, workbench } from "#src/shell/workbenchPort.ts";
import { type Errand, sendErrand } from "../otherWindow.ts";
import { currentPlace, usePlacesStore } from "../places.ts";

/**
 * Has an ordinary window show whatever leads elsewhere from a window of conversations alone. Called once, when the
 * rooms have started.
 */
export function keepToMessages(): void {
  openMessages();
  const first = takeFirstConversation();
  if (first) void chooseConversation(first);

  let opened: Errand["tab"];
  const { revealTabScope } = workbench();
  fillWorkbenchPort({
    ...workbench(),
    revealTabScope(scopeKey) {
      const tabKey = useSpaceContextTabsStore.getState().getActiveKey(scopeKey);
      const tab = tabKey ? { scopeKey, tabKey } : undefined;
      // beside the same conversation, but there
      if (isMessagesScopeKey(scopeKey)) return void sendErrand({ place: currentPlace()!, tab });
      opened = tab;
      revealTabScope(scopeKey);
    },
  });
  usePlacesStore.subscribe(({ places, at }) => {
    const place = places[at];
    if (!place || ("domain" in place && place.domain === MESSAGES)) return;
    useMainNavStore.getState().setCurrentTab(MESSAGES);
    void sendErrand({ place, tab: opened });
    opened = undefined;
  });
}
