/*
 * Draws a whole slide: a sheet with the page's background, and on it the grid, the master's
 * elements and the page's own. SlidePageView drops hidden elements and numbers the others for
 * their z-index, and SlideSheet makes the surface around them. The sheet also hands the scale and
 * the link colour down as CSS variables, so that elements can use them without props.
 */
import { type CSSProperties, memo, type ReactNode, use } from "react";
import type { SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { resolveThemeColor } from "#protocol/slides/themeColors.ts";
import { fallbackFonts } from "./fonts.ts";
import { SlideAssets } from "./assets.ts";
import { pageBackgroundStyle } from "./background.ts";
import type { ElementMode } from "./frame.ts";
import { SlideElementView } from "./slideElementView.tsx";
import "./slides.css";

export interface SlidePageViewProps {
  page: SlidePage;
  theme: SlideTheme;
  canvasWidth: number;
  canvasHeight: number;
  /** The page is laid out at its own size and then only scaled, so that lines break alike everywhere. */
  scale?: number;
  mode?: ElementMode;
  /** Whether the grid shows; on the canvas alone. */
  showGrid?: boolean;
  /**
   * In pixels of the unscaled page. Grid rounds it, and takes 10 where it is missing or useless.
   */
  gridSize?: number;
}

/**
 * Memo compares the props by identity, so a changed page must arrive as a new object; one changed
 * in place would not be drawn again.
 */
export const SlidePageView = memo(function SlidePageView({
  page,
  theme,
  canvasWidth,
  canvasHeight,
  scale = 1,
  mode = "small",
  showGrid = false,
  gridSize,
}: SlidePageViewProps) {
  // Only an explicit false hides an element; one without the field shows.
  const isShown = ({ visible }: { visible?: boolean }) => visible !== false;
  // Filtered before the numbering, as the count is the offset for the page's elements: with 2
  // visible masters these get 1 and 2, and the page's first element gets 3.
  const masters = page.masterElements?.filter(isShown) ?? [];
  return (
    <SlideSheet {...{ page, theme, canvasWidth, canvasHeight, scale, mode }}>
      {showGrid && mode === "edit" && <Grid size={gridSize} />}
      {masters.map((element, at) => (
        // nobody holds what comes from the master
        <SlideElementView
          key={element.id}
          element={element}
          zIndex={at + 1}
          mode={mode === "edit" ? "small" : mode}
        />
      ))}
      {page.elements.filter(isShown).map((element, at) => (
        <SlideElementView key={element.id} element={element} zIndex={masters.length + at + 1} mode={mode} />
      ))}
    </SlideSheet>
  );
});

/**
 * Scale and mode stay optional: without a scale the sheet stands at its own size, without a mode
 * it has no `data-mode`.
 */
export interface SlideSheetProps extends Pick<
  SlidePageViewProps,
  "page" | "theme" | "canvasWidth" | "canvasHeight" | "scale" | "mode"
> {
  children: ReactNode;
}

/** A page without what stands on it. */
export function SlideSheet({
  page,
  theme,
  canvasWidth,
  canvasHeight,
  scale = 1,
  mode,
  children,
}: SlideSheetProps) {
  const address = use(SlideAssets);
  return (
    <div
      className="kivslide-slide"
      data-mode={mode}
      style={
        {
          ...pageBackgroundStyle(page.background, theme, address),
          width: canvasWidth,
          height: canvasHeight,
          transform: scale === 1 ? undefined : `scale(${scale})`,
          fontFamily: `var(--kivslide-minor-font, ${fallbackFonts()})`,
          // for what has its size on the screen
          "--slide-scale": scale,
          "--slide-link": resolveThemeColor("hlink", theme),
        } as CSSProperties
      }
    >
      {children}
    </div>
  );
}

const LINE = "rgba(128, 120, 110, 0.25)";
const DEFAULT_GRID = 10;

function Grid({ size = DEFAULT_GRID }: { size: number | undefined }) {
  // The default above covers only a missing size. Here 7.6 becomes 8, while 0.4 rounds to 0 and
  // falls back to 10, as do negative sizes, NaN and Infinity.
  const step = Number.isFinite(size) && Math.round(size) > 0 ? Math.round(size) : DEFAULT_GRID;
  return (
    <div
      data-testid="kivslide-grid-overlay"
      aria-hidden
      style={{
        position: "absolute",
        inset: 0,
        pointerEvents: "none",
        backgroundImage: `linear-gradient(to right, ${LINE} 1px, transparent 1px), linear-gradient(${LINE} 1px, transparent 1px)`,
        backgroundSize: `${step}px ${step}px`,
      }}
    />
  );
}
