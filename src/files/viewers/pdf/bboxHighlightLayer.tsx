import { cx } from "#src/ui/className.ts";

/** A place on a page, in the page's own units, from its upper left corner. */
export interface PdfBbox {
  id: string;
  x0: number;
  y0: number;
  x1: number;
  y1: number;
  color?: string;
  label?: string;
}

export interface BboxHighlightLayerProps {
  bboxes: readonly PdfBbox[];
  pageWidth: number;
  pageHeight: number;
  /** How many pixels the page has for each unit. */
  scale: number;
  onBboxClick?: ((bbox: PdfBbox) => void) | undefined;
  className?: string;
}

/** Marks places on a page, which otherwise can be used as if nothing lay on it. */
export function BboxHighlightLayer(props: BboxHighlightLayerProps) {
  const { bboxes, pageWidth, pageHeight, scale, onBboxClick, className } = props;
  if (bboxes.length === 0) return null;
  return (
    <svg
      width={pageWidth * scale}
      height={pageHeight * scale}
      viewBox={`0 0 ${pageWidth} ${pageHeight}`}
      className={cx("pointer-events-none absolute top-0 left-0 z-2", className)}
    >
      {bboxes.map((bbox) => {
        const { id, x0, y0, x1, y1, color = "#3b82f6", label } = bbox;
        return (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- what it marks is listed beside the page
          <rect
            key={id}
            x={x0}
            y={y0}
            width={x1 - x0}
            height={y1 - y0}
            rx={2}
            fill={color}
            stroke={color}
            strokeWidth={1.5}
            strokeOpacity={0.6}
            onClick={() => onBboxClick?.(bbox)}
            className="pointer-events-auto cursor-pointer [fill-opacity:0.15] hover:[fill-opacity:0.25]"
          >
            {label && <title>{label}</title>}
          </rect>
        );
      })}
    </svg>
  );
}
