/*
 * Shows the zoom as a percentage between two buttons that step it, with a further one that fits
 * the page. The value lives in the deck's store, so several of these controls show the same zoom.
 * The steps and their limits come from the canvas's zoom functions, and a button is disabled where
 * its limit is reached.
 */
import { Maximize, Minus, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { inPercent } from "#src/services/figures.ts";
import { IconButton } from "#src/ui/button.tsx";
import { CapsuleLabel } from "#src/ui/capsules.tsx";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { canZoomIn, canZoomOut, zoomedIn, zoomedOut } from "../../canvas/zoom.ts";
import { useSlideEditorStore } from "../../store/deckScope.tsx";

/** How large the page is drawn. */
export function ZoomControls({ isUpright = false }: { isUpright?: boolean }) {
  const { t } = useTranslation("kivslide");
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  const setZoom = useSlideEditorStore((deck) => deck.setZoom);
  const fit = useSlideEditorStore((deck) => deck.zoomToFit);
  // Upright, the column is also reversed: zooming out lies lowest and fitting the page highest.
  // Tooltips then open to the left, away from the neighbouring buttons. Pressing the percentage
  // sets the zoom to 1, which is 100%.
  const side = isUpright ? "left" : "top";
  return (
    <div className={cx("flex items-center", isUpright && "flex-col-reverse")}>
      <IconButton
        size="small"
        tooltipSide={side}
        disabled={!canZoomOut(zoom)}
        label={t("canvas.zoomOut", "缩小")}
        onClick={() => setZoom(zoomedOut(zoom))}
      >
        <Minus size={14} />
      </IconButton>
      <Tooltip content={t("canvas.reset100", "重置为 100%")} side={side}>
        <CapsuleLabel className="w-9 text-sm" onClick={() => setZoom(1)}>
          {inPercent(zoom)}
        </CapsuleLabel>
      </Tooltip>
      <IconButton
        size="small"
        tooltipSide={side}
        disabled={!canZoomIn(zoom)}
        label={t("canvas.zoomIn", "放大")}
        onClick={() => setZoom(zoomedIn(zoom))}
      >
        <Plus size={14} />
      </IconButton>
      <IconButton size="small" tooltipSide={side} label={t("canvas.fitToScreen", "适应窗口")} onClick={fit}>
        <Maximize size={14} />
      </IconButton>
    </div>
  );
}
