import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ContextTabItem, TabContext } from "#src/shell/contextRegistry.ts";
import { isFocusLost } from "#src/ui/focus.ts";
import { Spoken, type SpokenProps } from "#src/ui/spoken.tsx";
import { panelIdOf } from "./panes.tsx";
import { currentItem, labelOf } from "./tabLook.tsx";

/** How long to wait for what takes the keyboard by itself: it has it by then. */
const LOOK_MS = 1_000;

interface OpenedWordsProps {
  context: TabContext;
  /** The tab that shows. */
  item: ContextTabItem | undefined;
  isInSight: boolean;
}

/** Names to those who hear the window what has come to show beside the place where they are. */
export function OpenedWords({ context, item, isInSight }: OpenedWordsProps) {
  const { t } = useTranslation("context");
  const { tabScopeKey } = context;
  const tabKey = item?.tabKey;
  const before = useRef({ tabScopeKey, tabKey });
  const [told, setTold] = useState<SpokenProps>({ words: "" });
  const tell = useEffectEvent(() => {
    if (!item || !isInSight) return;
    const panelId = panelIdOf(tabScopeKey, item.tabKey);
    // whoever is there hears it from the place itself
    if (document.activeElement?.closest(`[id="${panelId}"], [aria-controls="${panelId}"]`)) return;
    const name = labelOf(currentItem(item, context));
    setTold({ words: t("canvas.opened", "已打开「{{name}}」", { name }), of: {} });
  });
  useEffect(() => {
    const { current: last } = before;
    before.current = { tabScopeKey, tabKey };
    // another task shows what was open in it
    if (last.tabScopeKey !== tabScopeKey || last.tabKey === tabKey) return undefined;
    const timer = setInterval(() => {
      // what still loads hasn't taken it yet
      if (isFocusLost()) return;
      clearInterval(timer);
      tell();
    }, LOOK_MS);
    return () => clearInterval(timer);
  }, [tabScopeKey, tabKey]);
  return <Spoken {...told} />;
}
