import { memo, use } from "react";
import type { SlideElement, SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { SlideAssets } from "./assets.ts";
import { pageBackgroundStyle } from "./background.ts";
import { ElementContent, type ElementMode, frameStyle } from "./elementContent.tsx";
import "./slides.css";

export interface SlidePageViewProps {
  page: SlidePage;
  theme: SlideTheme;
  canvasWidth: number;
  canvasHeight: number;
  /** The page is laid out at its own size and then only scaled, so that lines break alike everywhere. */
  scale?: number;
  mode?: ElementMode;
}

export const SlidePageView = memo(function SlidePageView({
  page,
  theme,
  canvasWidth,
  canvasHeight,
  scale = 1,
  mode = "small",
}: SlidePageViewProps) {
  const address = use(SlideAssets);
  const draw = (element: SlideElement) =>
    element.visible !== false && (
      <div key={element.id} data-element-id={element.id} style={frameStyle(element)}>
        <ElementContent element={element} mode={mode} />
      </div>
    );
  return (
    <div
      className="kivslide-slide"
      style={{
        ...pageBackgroundStyle(page.background, theme, address),
        width: canvasWidth,
        height: canvasHeight,
        transform: scale === 1 ? undefined : `scale(${scale})`,
      }}
    >
      {page.masterElements?.map(draw)}
      {page.elements.map(draw)}
    </div>
  );
});
