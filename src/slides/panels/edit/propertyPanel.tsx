/*
 * Puts together the settings of the selected element. `PropertyPanel` gets the shown element and
 * the number selected, then passes the element to `PlaceSection` for what the kinds have in common
 * and to `KindSections`, which chooses by type. Values are read from the shown element; changes go
 * out through the edit hooks, as plain changes or as a function that decides for each element. The
 * link and formula settings hold typed text, so they are keyed by the element's id and start
 * afresh for another one.
 */
import { FlipHorizontal2, FlipVertical2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { SlideElement } from "#protocol/slides/model.ts";
import { sizeWith } from "#protocol/slides/normalize.ts";
import { DEFAULT_KEY_COLORS } from "#protocol/slides/themeColors.ts";
import { FieldGrid, PanelButton } from "../controls.tsx";
import { AlignSection } from "./alignSection.tsx";
import { ChartSection } from "./chartSection.tsx";
import { CornerSection, hasCorners } from "./cornerSection.tsx";
import { OutlineEditor, ShadowEditor } from "./frames.tsx";
import { ImageSection } from "./imageSection.tsx";
import { LatexSection } from "./latexSection.tsx";
import { LinkSetting } from "./linkSetting.tsx";
import { LineSection } from "./lineSection.tsx";
import { MediaSection } from "./mediaSection.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { ColorSetting, OpacitySetting, Setting, SettingSection } from "./settings.tsx";
import { TableSections } from "./tableSections.tsx";
import { TextSection } from "./textSection.tsx";
import { useEditOne, useEditsOf, useElementEdits, useShownElement } from "./useElementEdits.ts";

/** Everything about what is selected. Of several, the one in front shows, and changes go into all that can take them. */
export function PropertyPanel() {
  const { shown, count } = useShownElement();
  if (!shown) return null;
  // `inert` takes the settings of a locked element out of reach of pointer and keyboard; the
  // opacity only makes that visible.
  return (
    <div inert={shown.locked} className={shown.locked ? "opacity-50" : undefined}>
      <AlignSection />
      <PlaceSection element={shown} isAlone={count === 1} />
      <KindSections element={shown} />
    </div>
  );
}

/**
 * Position and size show only for an element selected alone, since `edit` would otherwise give one
 * typed X to everything selected. Rotation, opacity and link make sense for several and stay.
 */
function PlaceSection({ element, isAlone }: { element: SlideElement; isAlone: boolean }) {
  const { t } = useTranslation("kivslide");
  // Takes plain changes, or a function where they depend on the element. A flip is worked out from
  // the shown element, so with several selected all end up in the same state instead of each
  // turning its own way.
  const edit = useElementEdits();
  // Makes the field for one measure. The value is rounded for display only, so 120.4 shows as 120
  // and stays 120.4 until somebody changes it. Width and height start at 1 and go through
  // `sizeWith` together with the element; x and y have no lower limit here and are set directly.
  const measure = (name: string, field: "x" | "y" | "width" | "height") => (
    <NumberField
      icon={<span className="text-sm">{name}</span>}
      trailing="px"
      aria-label={name}
      value={Math.round(element[field])}
      {...(field === "width" || field === "height" ? { min: 1 } : {})}
      onChange={(value) =>
        edit((each) =>
          field === "width" || field === "height" ? sizeWith(each, field, value) : { [field]: value },
        )
      }
    />
  );
  const rotation = t("property.rotate", "旋转");
  // the size of a line is that of its points
  const hasSize = element.type !== "line";
  // A table or chart offers a flip button only where that flip is already set, so that it can be
  // taken off but not put on. Any typed angle is brought into the range from 0 to below 360: -90
  // becomes 270, 450 becomes 90 and 360 becomes 0. The second addition is needed because `%` keeps
  // the sign of a negative number.
  return (
    <SettingSection title={t("property.place", "位置与大小")}>
      {isAlone && (
        <FieldGrid cols={2}>
          {measure("X", "x")}
          {measure("Y", "y")}
          {hasSize && measure(t("property.widthLetter", "宽"), "width")}
          {hasSize && measure(t("property.heightLetter", "高"), "height")}
        </FieldGrid>
      )}
      {hasSize && (
        <Setting label={rotation}>
          {FLIPS.filter(({ field }) => element[field] || !isRead(element)).map(({ field, icon: Icon }) => (
            <PanelButton
              key={field}
              title={t(`property.${field}`)}
              active={element[field] ?? false}
              onClick={() => edit({ [field]: !element[field] || undefined })}
            >
              <Icon size={14} />
            </PanelButton>
          ))}
          <NumberField
            aria-label={rotation}
            boxClassName="w-24"
            value={element.rotate}
            trailing="°"
            onChange={(rotate) => edit({ rotate: ((rotate % 360) + 360) % 360 })}
          />
        </Setting>
      )}
      <OpacitySetting
        label={t("property.style.fill.opacity", "不透明度")}
        value={element.opacity}
        onChange={(opacity) => edit({ opacity })}
      />
      <LinkSetting key={element.id} link={element.link} onChange={(link) => edit({ link })} />
    </SettingSection>
  );
}

/** Mirrored, nobody can read it, and office programs show it as it was. */
const isRead = ({ type }: SlideElement) => type === "table" || type === "chart";

/** The signs are named after the axis. */
const FLIPS = [
  { field: "flipH", icon: FlipVertical2 },
  { field: "flipV", icon: FlipHorizontal2 },
] as const;

/**
 * Chooses the sections by the type of the shown element. The switch also narrows that type, so
 * each section gets exactly the kind of element it asks for.
 */
function KindSections({ element }: { element: SlideElement }) {
  const { t } = useTranslation("kivslide");
  const edit = useElementEdits();
  // Shapes and texts each have an edit for their fill, because they are emptied differently: a
  // shape gets "transparent", a text gets undefined.
  const editShapes = useEditsOf("shape");
  const editTexts = useEditsOf("text");
  const editOne = useEditOne();
  // Outline and shadow, shared by several kinds below. The types are listed besides the test for
  // the field because an element without an outline may lack the key altogether and still has to
  // be offered one. When the selection is mixed, lines and tables are passed over for the outline,
  // while the shadow goes to all.
  const frames = (
    <>
      {"outline" in element || ["text", "shape", "image", "chart"].includes(element.type) ? (
        <OutlineEditor
          outline={(element as { outline?: never }).outline}
          onChange={(outline) =>
            edit(({ type }) => (type === "line" || type === "table" ? undefined : { outline }))
          }
        />
      ) : null}
      <ShadowEditor shadow={element.shadow} onChange={(shadow) => edit({ shadow })} />
    </>
  );
  switch (element.type) {
    case "text":
    case "shape":
      // Both kinds carry text and so share `TextSection`; only the fill and the corners depend on
      // which of them it is. A text counts as unfilled when its fill is missing, empty or
      // transparent.
      return (
        <>
          {element.type === "shape" && (
            <SettingSection
              title={t("property.fill", "填充")}
              isOn={Boolean(element.gradient) || !["transparent", "none"].includes(element.fill)}
              onToggle={(isOn) => editShapes(() => ({ fill: isOn ? "#4472C4" : "transparent" }))}
            >
              <ColorSetting
                label={t("property.color", "颜色")}
                color={element.gradient ? element.gradient.colors[0]?.color : element.fill}
                themeKey={element.fillThemeKey}
                onChange={(fill, fillThemeKey) => editShapes(() => ({ fill, fillThemeKey }))}
              />
            </SettingSection>
          )}
          {element.type === "text" && (
            <SettingSection
              title={t("property.fill", "填充")}
              isOn={Boolean(element.fill) && element.fill !== "transparent"}
              onToggle={(isOn) => editTexts(() => ({ fill: isOn ? DEFAULT_KEY_COLORS.bg2 : undefined }))}
            >
              <ColorSetting
                label={t("property.color", "颜色")}
                color={element.fill}
                onChange={(fill) => editTexts(() => ({ fill }))}
              />
            </SettingSection>
          )}
          {element.type === "shape" && hasCorners(element) && <CornerSection element={element} />}
          <TextSection element={element} />
          {frames}
        </>
      );
    case "image":
      return (
        <>
          <ImageSection element={element} />
          {frames}
        </>
      );
    // Lines and tables get their own sections without the shared frames, in keeping with the
    // outline edit above, which skips the same two kinds.
    case "line":
      return <LineSection element={element} />;
    case "table":
      return <TableSections element={element} />;
    case "chart":
      return (
        <>
          <ChartSection element={element} />
          {frames}
        </>
      );
    case "latex":
      // Written by id and not through `edit`, since formula and drawing belong to this element
      // alone and the drawing is finished only some time after the press.
      return (
        <>
          <LatexSection key={element.id} element={element} onUpdate={editOne} />
          <ShadowEditor shadow={element.shadow} onChange={(shadow) => edit({ shadow })} />
        </>
      );
    case "video":
    case "audio":
      return (
        <>
          <MediaSection element={element} />
          <ShadowEditor shadow={element.shadow} onChange={(shadow) => edit({ shadow })} />
        </>
      );
    // A kind without a case of its own still gets its shadow setting.
    default:
      return <ShadowEditor shadow={element.shadow} onChange={(shadow) => edit({ shadow })} />;
  }
}
