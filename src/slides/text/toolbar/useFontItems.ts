import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import type { ToolbarDropdownItem } from "./toolbarDropdown.tsx";

const BUILT_IN = ["Inter", "Noto Sans SC"];

/** The fonts that a word can have: those of the deck, and those of the build. */
export function useFontItems(): ToolbarDropdownItem[] {
  const { t } = useTranslation("kivslide");
  const theme = useSlideEditorStore((deck) => deck.presentation?.theme);
  return useMemo(() => {
    const own = [theme?.headingFontName, theme?.fontName].filter((name) => name !== undefined);
    const names = [...new Set([...own, ...BUILT_IN])];
    return [{ value: "", label: t("font.default") }, ...names.map((name) => ({ value: name, label: name }))];
  }, [theme, t]);
}
