import { useTranslation } from "react-i18next";
import type { SlideBackground } from "#protocol/slides/model.ts";
import { Button } from "#src/ui/button.tsx";
import { SpeakerNotesEditor } from "../../frame/pages/speakerNotesEditor.tsx";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";
import { ColorSetting, SettingSection } from "./settings.tsx";

/** What belongs to the page as a whole; it shows while nothing is selected. */
export function PageProperties() {
  const { t } = useTranslation("kivslide");
  const { store, history } = useDeck();
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const index = useSlideEditorStore((deck) => deck.currentPageIndex);
  const theme = useSlideEditorStore((deck) => deck.presentation?.theme);
  if (!page || !theme) return null;
  const { background, remark = "" } = page;
  const setBackground = (next: SlideBackground | undefined, where: "here" | "everywhere" = "here") => {
    const { presentation, updatePageBackground } = store.getState();
    if (!presentation) return;
    history.getState().pushSnapshotDebounced(presentation.pages);
    for (const [at] of presentation.pages.entries())
      if (where === "everywhere" || at === index) updatePageBackground(at, next);
  };
  const color =
    background?.type === "solid" || background?.type === "theme" ? background.color : theme.backgroundColor;
  return (
    <>
      <SettingSection title={t("property.background", "背景")}>
        <ColorSetting
          label={t("property.color", "颜色")}
          color={color}
          themeKey={background?.type === "theme" ? background.theme.key : undefined}
          onChange={(next, key) =>
            setBackground(
              key
                ? { type: "theme", color: next, theme: { key, color: next } }
                : { type: "solid", color: next },
            )
          }
        />
        <div className="flex flex-wrap gap-1">
          <Button size="small" variant="quiet" onClick={() => setBackground(background, "everywhere")}>
            {t("property.backgroundEverywhere", "应用到所有页面")}
          </Button>
          {background && (
            <Button size="small" variant="quiet" onClick={() => setBackground(undefined)}>
              {t("color.default", "默认")}
            </Button>
          )}
        </div>
      </SettingSection>
      <SettingSection title={t("property.remark", "备注")}>
        <SpeakerNotesEditor value={remark} pageIndex={index} />
      </SettingSection>
    </>
  );
}
