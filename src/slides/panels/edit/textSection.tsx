/*
 * Edits the look of text boxes and of texts in shapes with one set of controls, and the words of a
 * shape if they fit on a line. lookOf turns either kind of element into one common look for
 * display; edit goes the other way, with withLook translating a change into the fields of each
 * selected element. Open texts have to be written first, since new content is made from what the
 * store holds. A look goes to the whole selection, typed words to the shown element alone.
 */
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
import { useStore } from "zustand";
import type {
  SlideElementUpdate,
  SlideShapeElement,
  SlideShapeText,
  SlideTextElement,
} from "#protocol/slides/model.ts";
import { pointsOf, sizeFrom } from "#protocol/slides/units.ts";
import { Input } from "#src/ui/input.tsx";
import { canvasToolsOf } from "../../canvas/canvasTools.ts";
import { FontPicker } from "../../fonts/fontPicker.tsx";
import { useDeck } from "../../store/deckScope.tsx";
import { writeOpenTexts } from "../../text/flushEvent.ts";
import { SegmentedControl } from "../controls.tsx";
import { type InlineStyleRule, stripInlineStyles } from "./inlineStyles.ts";
import { ColorSetting, FontSizeSetting, Setting, SettingSection } from "./settings.tsx";
import { lineOf, withLine } from "./shapeLine.ts";
import { useEditOne, useElementEdits } from "./useElementEdits.ts";

/** What text boxes and texts in shapes have in common. */
type TextLook = Pick<SlideTextElement, "defaultColor" | "verticalAlign"> & {
  defaultFontName: string | undefined;
  defaultColorThemeKey?: SlideTextElement["defaultColorThemeKey"] | undefined;
  align: "left" | "center" | "right" | "justify";
};

/**
 * Points that are present but undefined mean back to the usual size; missing ones leave the size
 * alone. withLook tells the two apart with "in".
 */
type LookChanges = Partial<TextLook> & { points?: number | undefined };

/**
 * Stands in for a shape that has no text yet, for display and as the base of its first edit. Its
 * font size is also the one a shape goes back to when the size is unset.
 */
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
  const editOne = useEditOne();
  const { live } = canvasToolsOf(useDeck());
  const peers = useStore(live, (canvas) => canvas.peers);
  /** The elements in which others write: their words go as a whole, and would go back to what they were. */
  const written = peers.flatMap(({ editing }) => editing ?? []);
  // Undefined hides the field: for text boxes, and for shapes with several paragraphs, a list, a
  // break or a table cell. A shape without text gives an empty string, so its field is there to
  // write in.
  const line = element.type === "shape" ? lineOf(element.text?.content ?? "") : undefined;
  const edit = (changes: LookChanges) => {
    // what somebody is still typing counts as well
    writeOpenTexts();
    // Runs for each element, as sizes are converted for the element they go to and each keeps its
    // own words. Other kinds give undefined and are skipped.
    editAll((each) =>
      each.type === "text" || each.type === "shape"
        ? withLook(each, changes, written.includes(each.id))
        : undefined,
    );
  };
  const content = t("property.style.shapeText.content", "内容");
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
  // Buttons come in the order of the keys of the icons. Value carries those keys through, so the
  // horizontal control can't yield a vertical value.
  const optionsOf = <Value extends keyof typeof names>(icons: Record<Value, LucideIcon>) =>
    (Object.keys(icons) as Value[]).map((value) => {
      const Icon: LucideIcon = icons[value];
      return { value, label: names[value], icon: <Icon size={14} /> };
    });

  return (
    <SettingSection
      title={
        element.type === "text"
          ? t("element.type.text", "文本")
          : t("property.style.shapeText.title", "形状文字")
      }
    >
      {element.type === "shape" && line !== undefined && (
        <Setting label={content}>
          <Input
            aria-label={content}
            boxClassName="w-36"
            value={line}
            disabled={written.includes(element.id)}
            onFocus={writeOpenTexts}
            onChange={({ target }) => {
              // Typing A into a shape without text makes one paragraph with the look of EMPTY.
              // Clearing the field empties the content but keeps the other defaults for later
              // words.
              const text = element.text ?? EMPTY;
              editOne(element.id, { text: { ...text, content: withLine(text.content, target.value) } });
            }}
          />
        </Setting>
      )}
      <Setting label={font}>
        <FontPicker
          aria-label={font}
          className="w-36"
          value={look.defaultFontName ?? ""}
          placeholder={t("property.style.shapeText.fontFamilyPlaceholder", "默认字体")}
          onChange={(defaultFontName) => edit({ defaultFontName })}
        />
      </Setting>
      <FontSizeSetting points={pointsOf(element)} onChange={(points) => edit({ points })} />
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
  // A missing alignment reads as left; withLook does the reverse and stores left as undefined.
  if (element.type === "text") return { ...element, align: element.defaultTextAlign ?? "left" };
  // The undefined font name comes first, so that one the shape has replaces it.
  return { defaultFontName: undefined, ...(element.text ?? EMPTY) };
}

/** Words that said otherwise follow, too, unless somebody is writing them. */
function withLook(
  element: SlideTextElement | SlideShapeElement,
  changes: LookChanges,
  isWritten: boolean,
): SlideElementUpdate {
  const { align, points, ...look } = changes;
  const size = points !== undefined && { defaultFontSize: sizeFrom(points, element) };
  const usual = "points" in changes && points === undefined;
  // The names of the changes pick what is stripped. While somebody else writes in the element
  // there are none, and its content passes through as it is.
  const chosen = isWritten ? [] : (Object.keys(changes) as (keyof LookChanges)[]);
  // A change of colour brings defaultColor and defaultColorThemeKey. The second has no rule, so a
  // single rule runs, which is the one for colours and their theme keys.
  const rules = chosen.flatMap((name) => OWN_LOOKS[name] ?? []);
  const contentOf = (html: string) => rules.reduce(stripInlineStyles, html);
  if (element.type === "text")
    return {
      ...(look as SlideElementUpdate),
      ...(usual ? { defaultFontSize: undefined } : size),
      ...(align && { defaultTextAlign: align === "left" ? undefined : align }),
      content: contentOf(element.content),
    };
  // A shape's text is written back as one object, so whatever the change doesn't name has to be
  // copied from before.
  const before = element.text ?? EMPTY;
  const text = {
    ...before,
    ...look,
    ...(usual ? { defaultFontSize: EMPTY.defaultFontSize } : size),
    ...(align && { align }),
    content: contentOf(before.content),
  };
  // Empty keys are removed, not stored: a colour chosen without a theme key must leave neither the
  // old key nor an undefined one behind.
  for (const key of ["defaultFontName", "defaultColorThemeKey"] as const) if (!text[key]) delete text[key];
  return { text: text as SlideShapeText };
}

/** How words say for themselves what is chosen here for all of them. */
const OWN_LOOKS: Partial<Record<keyof LookChanges, InlineStyleRule>> = {
  points: { quickPattern: /font-size|<font/i, styleProps: ["font-size"], attrs: ["size"] },
  defaultFontName: { quickPattern: /font-family|<font/i, styleProps: ["font-family"], attrs: ["face"] },
  defaultColor: {
    quickPattern: /color/i,
    styleProps: ["color"],
    attrs: ["color", "data-theme-color-key"],
  },
  align: { quickPattern: /text-align/i, styleProps: ["text-align"] },
};
