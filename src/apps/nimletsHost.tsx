/*
 * Registers the shortcut that opens the Nimlets tab, and mounts the working part of the Nimlets
 * while a panel is open or a web page shows.
 */
import { Puzzle } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useShownPagesStore } from "#src/browser/webPanels.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { tabScopeKeyOf } from "#src/shell/conversationScopes.ts";
import { openTab } from "#src/shell/openTab.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { useNimletStore } from "./nimlets/useNimletStore.ts";
import { NIMLETS } from "./tabTypes.ts";

const NimletsAtWork = late(() => import("./nimlets/nimletsAtWork.tsx"));

/** Stands in the window's frame. What works in it comes with the first web page or panel. */
export function NimletsHost() {
  const { t } = useTranslation("nimlets");
  // Selecting a boolean spares a new render when a second panel opens.
  const hasPanel = useNimletStore(({ openPanels }) => openPanels.length > 0);
  // The values count, not the keys: an entry with a falsy value is no page that shows.
  const hasPage = useShownPagesStore((pages) => Object.values(pages).some(Boolean));
  const spaceId = useSpaceStore(({ selectedSpace }) => selectedSpace?.id);
  useShortcut({
    id: "nimlets.open",
    label: () => t("empty.openPanel", "打开 Nimlets 面板"),
    icon: <Puzzle />,
    isEnabled: () => spaceId !== undefined,
    run() {
      // Read at the moment of the press, so the tab opens in the conversation that is current
      // then, without a subscription to the chat store.
      const sessionId = useChatStore.getState().currentSessionId;
      if (spaceId) openTab(tabScopeKeyOf(spaceId, sessionId), { type: NIMLETS, id: NIMLETS });
    },
  });
  return (
    (hasPanel || hasPage) && (
      <LateParts>
        <NimletsAtWork />
      </LateParts>
    )
  );
}
