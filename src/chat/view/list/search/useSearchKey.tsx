/*
 * Runs the search on Mod+F, except while the last press or focus fell outside the section around
 * the list. Listeners note this in a ref, which the shortcut reads when asked.
 */
import { Search } from "lucide-react";
import { type RefObject, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useShortcut } from "#src/ui/shortcuts.ts";

/** Ctrl+F belongs to the conversation unless somebody is busy with what stands beside it. */
export function useSearchKey(list: RefObject<HTMLElement | null>, onSearch: () => void): void {
  const { t } = useTranslation("chat");
  const isElsewhere = useRef(false);
  useEffect(() => {
    const notePlace = ({ target }: Event) => {
      // Without a list or a section around it, the shortcut stays enabled.
      const pane = list.current?.closest("section");
      isElsewhere.current = Boolean(pane) && !pane!.contains(target as Node);
    };
    const listening = new AbortController();
    // Capturing hears these events even if a handler further down stops them.
    for (const type of ["pointerdown", "focusin"])
      document.addEventListener(type, notePlace, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, [list]);
  useShortcut({
    id: "chat.find",
    keys: "Mod+F",
    label: () => t("find.label", "在对话中查找"),
    icon: <Search />,
    isEnabled: () => !isElsewhere.current,
    isSure: true,
    run: onSearch,
  });
}
