/*
 * Shows autoplay and loop for a film or a sound, and a colour for a sound only. The switches write
 * to both kinds through one helper, while the colour goes through the edit for audio.
 */
import { useTranslation } from "react-i18next";
import type { SlideAudioElement, SlideVideoElement } from "#protocol/slides/model.ts";
import { ColorSetting, SettingSection, SwitchSetting } from "./settings.tsx";
import { useEditsOf, useElementEdits } from "./useElementEdits.ts";

/** How a film or a sound plays in the show. */
export function MediaSection({ element }: { element: SlideVideoElement | SlideAudioElement }) {
  const { t } = useTranslation("kivslide");
  const editAll = useElementEdits();
  const editSounds = useEditsOf("audio");
  // With films and sounds selected together, one press sets both. For an element of another type
  // the function returns undefined instead of changes, so a text never gets an `autoplay` field.
  const edit = (changes: { autoplay: boolean } | { loop: boolean }) =>
    editAll(({ type }) => (type === "video" || type === "audio" ? changes : undefined));
  return (
    <SettingSection title={t(`element.type.${element.type}`)}>
      <SwitchSetting
        label={t("property.autoplay", "自动播放")}
        isOn={element.autoplay}
        onChange={(autoplay) => edit({ autoplay })}
      />
      <SwitchSetting
        label={t("property.loop", "循环播放")}
        isOn={element.loop ?? false}
        onChange={(loop) => edit({ loop })}
      />
      {element.type === "audio" && (
        <ColorSetting
          label={t("property.color", "颜色")}
          color={element.color}
          onChange={(color) => editSounds(() => ({ color }))}
        />
      )}
    </SettingSection>
  );
}
