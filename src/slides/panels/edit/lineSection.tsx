/*
 * Shows a line's colour, width, style, way and two ends, and writes each change through the edit
 * for lines. The way is not a field of its own: `routingOf` reads it from the bend that is
 * present, and `setLineRouting` keeps or makes one bend and sets the others to undefined. The ends
 * are the two entries of `points`, each with a select made by the same helper.
 */
import { useTranslation } from "react-i18next";
import type { LineMarker, SlideLineElement } from "#protocol/slides/model.ts";
import { Select } from "#src/ui/select.tsx";
import { LineStyleSetting } from "./frames.tsx";
import { type LineRouting, ROUTINGS, routingOf, setLineRouting } from "./lineRouting.ts";
import { ColorSetting, NumberSetting, Setting, SettingSection } from "./settings.tsx";
import { useEditsOf } from "./useElementEdits.ts";

/**
 * Stands in the select for an end without a marker, which `points` holds as an empty string; it is
 * turned back before it is stored.
 */
const NO_END = "none";

/** How a line looks, how it gets to its end, and what it has there. */
export function LineSection({ element }: { element: SlideLineElement }) {
  const { t } = useTranslation("kivslide");
  const edit = useEditsOf("line");
  const routing = t("property.routing", "走向");
  // Being a Record over all markers but the empty one, it won't compile when a marker has no name
  // here. Its order is that of the list.
  const ends: Record<Exclude<LineMarker, "">, string> = {
    arrow: t("property.marker.arrow", "箭头"),
    triangle: t("property.marker.triangle", "实心箭头"),
    stealth: t("property.marker.stealth", "尖角箭头"),
    diamond: t("property.marker.diamond", "菱形"),
    dot: t("property.marker.dot", "圆点"),
  };
  // `at` is 0 for the start and 1 for the end. `with` copies the array and replaces one entry, so
  // an arrow at the end stays when the start becomes a dot, and the stored array is not changed in
  // place. The points come from the line being edited, so each of several lines keeps its own
  // other end.
  const endSetting = (label: string, at: 0 | 1) => (
    <Setting label={label}>
      <Select
        aria-label={label}
        className="w-32"
        value={element.points[at] || NO_END}
        onValueChange={(kind) =>
          edit(({ points }) => ({
            points: points.with(
              at,
              (kind === NO_END ? "" : kind) as LineMarker,
            ) as SlideLineElement["points"],
          }))
        }
        options={[
          { value: NO_END, label: t("color.none", "无") },
          ...Object.entries(ends).map(([value, name]) => ({ value, label: name })),
        ]}
      />
    </Setting>
  );
  return (
    <SettingSection title={t("insert.line.title", "线条")}>
      <ColorSetting
        label={t("property.color", "颜色")}
        color={element.color}
        themeKey={element.colorThemeKey}
        onChange={(color, colorThemeKey) => edit(() => ({ color, colorThemeKey }))}
      />
      <NumberSetting
        label={t("property.style.outline.width", "粗细")}
        value={element.lineWidth}
        min={0.5}
        max={40}
        step={0.5}
        trailing="pt"
        onChange={(lineWidth) => edit(() => ({ lineWidth }))}
      />
      <LineStyleSetting value={element.style} onChange={(style) => edit(() => ({ style }))} />
      <Setting label={routing}>
        <Select<LineRouting>
          aria-label={routing}
          className="w-32"
          value={routingOf(element)}
          onValueChange={(next) => edit((line) => setLineRouting(line, next))}
          options={ROUTINGS.map((value) => ({ value, label: t(`insert.line.presets.${value}`) }))}
        />
      </Setting>
      {endSetting(t("property.lineStart", "起点"), 0)}
      {endSetting(t("property.lineEnd", "终点"), 1)}
    </SettingSection>
  );
}
