import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  AlignVerticalJustifyCenter,
  AlignVerticalJustifyEnd,
  AlignVerticalJustifyStart,
  type LucideIcon,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type {
  SlideElementUpdate,
  SlideShapeElement,
  SlideShapeText,
  SlideTextElement,
} from "#protocol/slides/model.ts";
import { pointsOf, sizeFrom } from "#protocol/slides/units.ts";
import { FontPicker } from "../../fonts/fontPicker.tsx";
import { SegmentedControl } from "../controls.tsx";
import { ColorSetting, NumberSetting, Setting, SettingSection } from "./settings.tsx";
import { useElementEdits } from "./useElementEdits.ts";

/** What text boxes and texts in shapes have in common. */
type TextLook = Pick<SlideTextElement, "defaultColor" | "verticalAlign"> & {
  defaultFontName: string | undefined;
  defaultColorThemeKey?: SlideTextElement["defaultColorThemeKey"] | undefined;
  align: "left" | "center" | "right" | "justify";
};

const EMPTY: SlideShapeText = {
  content: "",
  defaultColor: "#333333",
  defaultFontSize: 18,
  align: "center",
  verticalAlign: "middle",
};

/** How the words look where nothing else was chosen for them. */
export function TextSection({ element }: { element: SlideTextElement | SlideShapeElement }) {
  const { t } = useTranslation("kivslide");
  const editAll = useElementEdits();
  const look = lookOf(element);
  const edit = (changes: Partial<TextLook> & { points?: number }) =>
    editAll((each) => (each.type === "text" || each.type === "shape" ? withLook(each, changes) : undefined));
  const alignments = { left: AlignLeft, center: AlignCenter, right: AlignRight };
  const heights = {
    top: AlignVerticalJustifyStart,
    middle: AlignVerticalJustifyCenter,
    bottom: AlignVerticalJustifyEnd,
  };
  const font = t("property.style.shapeText.fontFamily", "字体");
  const across = t("property.style.shapeText.align", "水平对齐");
  const upright = t("property.style.shapeText.verticalAlign", "垂直对齐");
  const names = {
    left: t("property.style.shapeText.alignLeft", "左对齐"),
    center: t("property.style.shapeText.alignCenter", "居中"),
    right: t("property.style.shapeText.alignRight", "右对齐"),
    top: t("property.style.shapeText.verticalAlignTop", "顶部"),
    middle: t("property.style.shapeText.verticalAlignMiddle", "中间"),
    bottom: t("property.style.shapeText.verticalAlignBottom", "底部"),
  };
  const optionsOf = <Value extends keyof typeof names>(icons: Record<Value, LucideIcon>) =>
    (Object.keys(icons) as Value[]).map((value) => {
      const Icon: LucideIcon = icons[value];
      return { value, label: names[value], icon: <Icon size={14} /> };
    });

  return (
    <SettingSection title={t("element.type.text", "文本")}>
      <Setting label={font}>
        <FontPicker
          aria-label={font}
          className="w-36"
          value={look.defaultFontName ?? ""}
          placeholder={t("property.style.shapeText.fontFamilyPlaceholder", "默认字体")}
          onChange={(defaultFontName) => edit({ defaultFontName })}
        />
      </Setting>
      <NumberSetting
        label={t("property.style.shapeText.fontSize", "字号")}
        value={pointsOf(element)}
        min={1}
        max={400}
        trailing="pt"
        onChange={(points) => edit({ points })}
      />
      <ColorSetting
        label={t("property.color", "颜色")}
        color={look.defaultColor}
        themeKey={look.defaultColorThemeKey}
        onChange={(defaultColor, defaultColorThemeKey) => edit({ defaultColor, defaultColorThemeKey })}
      />
      <Setting label={across}>
        <SegmentedControl
          aria-label={across}
          value={look.align === "justify" ? "left" : look.align}
          options={optionsOf(alignments)}
          onChange={(align) => edit({ align })}
        />
      </Setting>
      <Setting label={upright}>
        <SegmentedControl
          aria-label={upright}
          value={look.verticalAlign}
          options={optionsOf(heights)}
          onChange={(verticalAlign) => edit({ verticalAlign })}
        />
      </Setting>
    </SettingSection>
  );
}

function lookOf(element: SlideTextElement | SlideShapeElement): TextLook {
  if (element.type === "text") return { ...element, align: element.defaultTextAlign ?? "left" };
  return { defaultFontName: undefined, ...(element.text ?? EMPTY) };
}

function withLook(
  element: SlideTextElement | SlideShapeElement,
  { align, points, ...look }: Partial<TextLook> & { points?: number },
): SlideElementUpdate {
  const size = points !== undefined && { defaultFontSize: sizeFrom(points, element) };
  if (element.type === "text")
    return {
      ...(look as SlideElementUpdate),
      ...size,
      ...(align && { defaultTextAlign: align === "left" ? undefined : align }),
    };
  const text = { ...(element.text ?? EMPTY), ...look, ...size, ...(align && { align }) };
  for (const key of ["defaultFontName", "defaultColorThemeKey"] as const) if (!text[key]) delete text[key];
  return { text: text as SlideShapeText };
}
