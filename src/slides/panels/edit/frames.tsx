/*
 * Provides the settings for an element's outline and its shadow, and the choice of line style on
 * its own. None of them keeps state: each shows the value it is given and reports a whole new one,
 * or undefined when the section is switched off. The number fields keep the rest of the value as
 * it was, while changes of colour and opacity leave out a field that would no longer agree with
 * the new colour.
 */
import { useTranslation } from "react-i18next";
import { LINE_STYLES, type LineStyle, type SlideOutline, type SlideShadow } from "#protocol/slides/model.ts";
import { Select } from "#src/ui/select.tsx";
import { opacityOf, toHexColor, withOpacity } from "./colors.ts";
import { ColorSetting, NumberSetting, OpacitySetting, Setting, SettingSection } from "./settings.tsx";

interface OutlineEditorProps {
  /**
   * Undefined means no outline, and the switch of the section shows as off.
   */
  outline: SlideOutline | undefined;
  /** Called with the new outline; nothing takes it away. */
  onChange: (outline: SlideOutline | undefined) => void;
}

export function OutlineEditor({ outline, onChange }: OutlineEditorProps) {
  const { t } = useTranslation("kivslide");
  // Without an outline these defaults fill the fields and become the outline once it is switched
  // on. The theme key is taken out, so that a change of colour can't carry the old one along.
  const { themeKey: _own, ...plain } = outline ?? { style: "solid", width: 1, color: "#000000" };
  // Width and style spread `outline` again and so keep its theme key. A new colour stores a key
  // only if the picker hands one over, and a new opacity stores none, as the colour is then no
  // longer the one the key was set with.
  return (
    <SettingSection
      title={t("property.outline", "边框")}
      isOn={outline !== undefined}
      onToggle={(isOn) => onChange(isOn ? plain : undefined)}
    >
      <ColorSetting
        label={t("property.color", "颜色")}
        color={plain.color}
        themeKey={outline?.themeKey}
        onChange={(color, themeKey) => onChange({ ...plain, color, ...(themeKey && { themeKey }) })}
      />
      <NumberSetting
        label={t("property.style.outline.width", "粗细")}
        value={plain.width}
        min={0.5}
        max={20}
        step={0.5}
        trailing="px"
        onChange={(width) => onChange({ ...plain, ...outline, width })}
      />
      <LineStyleSetting value={plain.style} onChange={(style) => onChange({ ...plain, ...outline, style })} />
      <OpacitySetting
        label={t("property.style.fill.opacity", "不透明度")}
        value={opacityOf(plain.color)}
        onChange={(opacity) => onChange({ ...plain, color: withOpacity(plain.color, opacity) })}
      />
    </SettingSection>
  );
}

/**
 * Reports the style alone; whoever uses it must merge that into the rest of the line or outline.
 */
export function LineStyleSetting({
  value,
  onChange,
}: {
  value: LineStyle;
  onChange: (style: LineStyle) => void;
}) {
  const { t } = useTranslation("kivslide");
  const label = t("property.style.outline.style", "线型");
  return (
    <Setting label={label}>
      <Select
        aria-label={label}
        className="w-32"
        value={value}
        onValueChange={onChange}
        options={LINE_STYLES.map((style) => ({
          value: style,
          label: t(`property.style.line.styleOptions.${style}`),
        }))}
      />
    </Setting>
  );
}

interface ShadowEditorProps {
  /**
   * Undefined means no shadow.
   */
  shadow: SlideShadow | undefined;
  onChange: (shadow: SlideShadow | undefined) => void;
}

/**
 * Stored when the shadow is switched on, and shown in the fields while there is none.
 */
const NEW_SHADOW: SlideShadow = { h: 2, v: 2, blur: 8, color: "rgba(0,0,0,0.15)" };

export function ShadowEditor({ shadow, onChange }: ShadowEditorProps) {
  const { t } = useTranslation("kivslide");
  // A separate opacity is kept out of `now`, because it would outweigh the one inside a newly
  // written colour.
  const { opacity, ...now } = shadow ?? NEW_SHADOW;
  // The separate value wins where there is one; otherwise the colour's own counts, 0.15 for a new
  // shadow.
  const shade = opacity ?? opacityOf(now.color);
  // The picker gets six digits without opacity, so `shade` is put back into the colour it returns:
  // a shadow at 0.5 stays at 0.5 in its new colour. Offsets and blur spread `shadow` again and
  // thus keep a separate opacity.
  return (
    <SettingSection
      title={t("property.shadow", "阴影")}
      isOn={shadow !== undefined}
      onToggle={(isOn) => onChange(isOn ? NEW_SHADOW : undefined)}
    >
      <NumberSetting
        label={t("property.style.shadow.offsetX", "水平偏移")}
        value={now.h}
        trailing="px"
        onChange={(h) => onChange({ ...now, ...shadow, h })}
      />
      <NumberSetting
        label={t("property.style.shadow.offsetY", "垂直偏移")}
        value={now.v}
        trailing="px"
        onChange={(v) => onChange({ ...now, ...shadow, v })}
      />
      <NumberSetting
        label={t("property.style.shadow.blur", "模糊")}
        value={now.blur}
        min={0}
        max={100}
        trailing="px"
        onChange={(blur) => onChange({ ...now, ...shadow, blur })}
      />
      <ColorSetting
        label={t("property.color", "颜色")}
        color={toHexColor(now.color)}
        onChange={(color) => onChange({ ...now, color: withOpacity(color, shade) })}
      />
      <OpacitySetting
        label={t("property.style.fill.opacity", "不透明度")}
        value={shade}
        onChange={(next) => onChange({ ...now, color: withOpacity(now.color, next) })}
      />
    </SettingSection>
  );
}
