import { Globe } from "lucide-react";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { isWebAddress } from "#src/opening/webTabs.ts";
import { shownPage } from "#src/services/shownAddress.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { ResultListView } from "./resultListView.tsx";

/** The tabs that the agent has found open; a press shows one that still is. */
export function OpenTabsView(props: ToolCardProps) {
  const { call, tabScopeKey } = props;
  const stillOpen = useSpaceContextTabsStore(({ scopes }) => scopes[tabScopeKey ?? ""]?.items);
  const { tabs, browser_sessions: sessions } = call.data;
  if (!Array.isArray(tabs)) return <GenericToolCard {...props} />;
  const hits = tabs.filter(isRecord).map(({ tab, type, title, address }) => {
    const tabKey = String(tab);
    const item = stillOpen?.[tabKey] ?? { tabKey, type: String(type), id: tabKey };
    const place = text(address);
    const show = () => {
      useSpaceContextTabsStore.getState().setActiveKey(tabScopeKey!, tabKey);
      workbench().revealTabScope(tabScopeKey!);
    };
    return {
      title: text(title) ?? tabKey,
      icon: contextRegistry.getHandler(item.type)?.getTabIcon?.(item),
      ...(place && { details: isWebAddress(place) ? shownPage(place) : place }),
      ...(stillOpen?.[tabKey] && { onPress: show }),
    };
  });
  const named = strings(sessions).map((name) => ({ title: name, icon: <Globe /> }));
  return <ResultListView id={call.id} hits={[...hits, ...named]} tabScopeKey={tabScopeKey} />;
}
