/*
 * Shows background, transition, speaker notes and layout name of the current page. Background and
 * transition are changed through `edit`, which hands the pages to the history once and then calls
 * a store action for this page or for every page. A chosen picture is first checked and stored,
 * and only then becomes the background. The notes have an editor of their own, which gets the
 * page's index.
 */
import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { type SlideBackground, type SlideTurningMode, TURNING_MODES } from "#protocol/slides/model.ts";
import { validateUploadFile } from "#src/services/uploadRules.ts";
import { Button } from "#src/ui/button.tsx";
import { Select } from "#src/ui/select.tsx";
import { storeImage } from "../../canvas/images/insertImages.ts";
import type { SlideCanvasProps } from "../../canvas/slideCanvas.tsx";
import { SpeakerNotesEditor } from "../../frame/pages/speakerNotesEditor.tsx";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";
import type { SlideEditorActions } from "../../store/state.ts";
import { pageLayoutLabel } from "./pageLayout.ts";
import { ColorSetting, SettingSection } from "./settings.tsx";

type Where = "here" | "everywhere";
/**
 * Stands in the select for a page without a transition, whose `turningMode` is undefined.
 */
const NO_TURNING = "none";

/** What belongs to the page as a whole; it shows while nothing is selected. */
export function PageProperties({
  onUploadImage,
  onImageError,
}: Pick<SlideCanvasProps, "onUploadImage" | "onImageError">) {
  const { t } = useTranslation("kivslide");
  const { store, history } = useDeck();
  // The file input is hidden, so the button opens it through this ref.
  const files = useRef<HTMLInputElement>(null);
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const index = useSlideEditorStore((deck) => deck.currentPageIndex);
  const theme = useSlideEditorStore((deck) => deck.presentation?.theme);
  // Must stay below the hooks: React needs the same hooks in the same order on each render, also
  // while no page is there.
  if (!page || !theme) return null;
  const { background, remark = "", turningMode, layout } = page;
  const edit = (change: (actions: SlideEditorActions, pageIndex: number) => void, where: Where = "here") => {
    // Read at the moment of the change, not at render, so a picture that took a while to store is
    // put into the deck as it is by then. `index` still is the one from the render in which the
    // file was chosen.
    const { presentation, ...actions } = store.getState();
    if (!presentation) return;
    // Hands over the pages as they were read before any action runs, once for the whole change and
    // not once for each page.
    history.getState().pushSnapshotDebounced(presentation.pages);
    // In a deck of five pages "everywhere" calls the action with 0 to 4, "here" only with the
    // current index.
    for (const [at] of presentation.pages.entries())
      if (where === "everywhere" || at === index) change(actions, at);
  };
  // Undefined takes away the page's own background; the default button uses that.
  const setBackground = (next: SlideBackground | undefined, where?: Where) =>
    edit(({ updatePageBackground }, at) => updatePageBackground(at, next), where);
  const setPicture = async (file: File) => {
    const verdict = validateUploadFile(file, "IMAGE");
    // A refused file ends here: the reason goes to the caller, if it listens, and the background
    // stays.
    if (!verdict.valid) return onImageError?.("validation", verdict.reason);
    // The picture about to be replaced goes to the uploader along with the new file; it is
    // undefined when the background is no picture.
    const former = background?.type === "image" ? background.image : undefined;
    const { src } = await storeImage(file, onUploadImage && (() => onUploadImage(file, former)));
    return setBackground({ type: "image", image: { src, size: "cover" } });
  };
  const setTurning = (mode: SlideTurningMode | undefined, where?: Where) =>
    edit(({ updatePageTurningMode }, at) => updatePageTurningMode(at, mode), where);
  const transition = t("property.transition.title", "切换效果");
  // A page with a picture, or with no background of its own, has no colour to show, so the field
  // falls back to that of the theme.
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
        <div className="-ml-2 flex flex-wrap gap-1">
          <Button size="small" variant="quiet" onClick={() => files.current?.click()}>
            {t("property.backgroundPicture", "选择图片")}
          </Button>
          {background && (
            <Button size="small" variant="quiet" onClick={() => setBackground(undefined)}>
              {t("color.default", "默认")}
            </Button>
          )}
          <Button size="small" variant="quiet" onClick={() => setBackground(background, "everywhere")}>
            {t("property.backgroundEverywhere", "应用到所有页面")}
          </Button>
        </div>
      </SettingSection>
      <input
        ref={files}
        type="file"
        accept="image/*"
        hidden
        onChange={({ target }) => {
          const [file] = Array.from(target.files ?? []);
          // Without this, choosing the same file twice in a row would fire no second change event.
          // The file is taken out first, because clearing the value empties the input's list.
          target.value = "";
          if (file) void setPicture(file);
        }}
      />
      <SettingSection title={transition}>
        <Select
          aria-label={transition}
          value={turningMode ?? NO_TURNING}
          onValueChange={(mode) => setTurning(mode === NO_TURNING ? undefined : mode)}
          options={[
            { value: NO_TURNING, label: t("property.transition.none", "无") },
            ...TURNING_MODES.map((value) => ({ value, label: t(`property.transition.${value}`) })),
          ]}
        />
        <div className="-ml-2">
          <Button size="small" variant="quiet" onClick={() => setTurning(turningMode, "everywhere")}>
            {t("property.backgroundEverywhere", "应用到所有页面")}
          </Button>
        </div>
      </SettingSection>
      <SettingSection title={t("property.remark", "备注")}>
        <SpeakerNotesEditor value={remark} pageIndex={index} />
      </SettingSection>
      {layout && (
        <SettingSection>
          <p className="text-sm text-muted">{pageLayoutLabel(layout, t)}</p>
        </SettingSection>
      )}
    </>
  );
}
