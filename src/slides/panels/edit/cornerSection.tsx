import { SquareRoundCorner } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { SlideShapeElement } from "#protocol/slides/model.ts";
import { normalizeRoundRectRadii } from "#protocol/slides/shapes/formulas.ts";
import { NumberField } from "#src/ui/numberField.tsx";
import { FieldGrid } from "../controls.tsx";
import { NumberSetting, SettingSection } from "./settings.tsx";
import { useEditsOf } from "./useElementEdits.ts";

/**
 * The corners as the eye finds them; `at` is their place among the values, `turn` that of the sign, which shows the
 * upper right one.
 */
const CORNERS = [
  { corner: "topLeft", at: 0, turn: "-rotate-90" },
  { corner: "topRight", at: 3, turn: "" },
  { corner: "bottomLeft", at: 1, turn: "rotate-180" },
  { corner: "bottomRight", at: 2, turn: "rotate-90" },
] as const;
const ROUNDED = ["roundRect", "roundRectSingle"];

export const hasCorners = ({ pathFormula = "" }: SlideShapeElement): boolean => ROUNDED.includes(pathFormula);

/** Shares of the shorter side, as the shape's formula takes them. Only the first counts where one corner alone is round. */
function roundRectCornerValues({
  pathFormula,
  keypoints,
}: Pick<SlideShapeElement, "pathFormula" | "keypoints">): number[] {
  if (pathFormula === "roundRect") return normalizeRoundRectRadii(keypoints);
  if (pathFormula !== "roundRectSingle") return [0, 0, 0, 0];
  return [normalizeRoundRectRadii(keypoints?.slice(0, 1), 0.2)[0]!, 0, 0, 0];
}

/** How round a rectangle is, in pixels: all of it, or each corner. */
export function CornerSection({ element }: { element: SlideShapeElement }) {
  const { t } = useTranslation("kivslide");
  const edit = useEditsOf("shape");
  const values = roundRectCornerValues(element);
  const isSingle = element.pathFormula === "roundRectSingle";
  const pixels = (value: number) => Math.round(value * shorterSide(element));
  const isEven = isSingle || new Set(values).size === 1;
  const round = (radius: number, corner?: number) =>
    edit((shape) => {
      if (!hasCorners(shape)) return {};
      const value = Math.min(0.5, radius / shorterSide(shape));
      const all = shape.pathFormula === "roundRect" ? roundRectCornerValues(shape) : [value];
      return { keypoints: all.map((before, at) => (corner === undefined || corner === at ? value : before)) };
    });
  return (
    <SettingSection>
      <NumberSetting
        label={t("property.radius", "圆角")}
        value={isEven ? pixels(values[0]!) : undefined}
        min={0}
        trailing="px"
        onChange={(radius) => round(radius)}
      />
      {!isSingle && (
        <FieldGrid cols={2}>
          {CORNERS.map(({ corner, at, turn }) => (
            <NumberField
              key={corner}
              icon={<SquareRoundCorner className={turn} />}
              trailing="px"
              aria-label={t(`property.corner.${corner}`)}
              title={t(`property.corner.${corner}`)}
              value={pixels(values[at]!)}
              min={0}
              onChange={(radius) => round(radius, at)}
            />
          ))}
        </FieldGrid>
      )}
    </SettingSection>
  );
}

const shorterSide = ({ width, height }: SlideShapeElement) => Math.max(1, Math.min(width, height));
