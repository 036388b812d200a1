/*
 * Holds the place of a picture being made, with a moving orb in a frame of fixed proportions and a
 * caption below.
 */
import { useTranslation } from "react-i18next";
import { DotOrbCanvas } from "./dotOrbCanvas.tsx";

/** Stands where a picture will be. */
export function ImageGeneratingCard({ promptPreview }: { promptPreview: string | undefined }) {
  const { t } = useTranslation("chat");
  // The orb is hidden from screen readers, so the caption has to tell them what is going on. A
  // long prompt is cut, with its full text in the tooltip.
  return (
    <figure className="my-1 w-80 max-w-full">
      <div className="flex aspect-4/3 items-center justify-center overflow-hidden rounded-card border border-line bg-sunken">
        <DotOrbCanvas size={120} />
      </div>
      <figcaption className="mt-1 flex gap-2 text-sm text-muted">
        <span className="shrink-0">{t("richContent.imageGenerating", "正在生成图片")}</span>
        {promptPreview && (
          <span className="truncate text-faint" title={promptPreview}>
            {promptPreview}
          </span>
        )}
      </figcaption>
    </figure>
  );
}
