import { memo, type MouseEvent } from "react";
import { linkFromHref } from "#protocol/slides/links.ts";
import type { ElementLink, SlideAnimation, SlideElement } from "#protocol/slides/model.ts";
import { ElementContent } from "../elements/elementContent.tsx";
import { frameStyle } from "../elements/frame.ts";
import { animationStyle } from "./elementAnimation.ts";

export interface ShowElementProps {
  element: SlideElement;
  visible: boolean;
  animating?: boolean;
  /** The animations that the element plays while `animating`, else all that it has. */
  animations?: readonly SlideAnimation[];
  /** Whether the element is on a page that waits beside the one that shows: nothing plays there. */
  isWaiting?: boolean;
  onActivateLink: (link: ElementLink) => void;
}

const NONE: readonly SlideAnimation[] = [];
const PRESSED = new Set(["text", "shape", "table"]);

/**
 * An element in the show: its place, within that how it comes and goes, and within that how it asks for a look. A press
 * that isn't meant for it goes on to the show.
 */
export const ShowElement = memo(function ShowElement({
  element,
  visible,
  animating = false,
  animations = NONE,
  isWaiting = false,
  onActivateLink,
}: ShowElementProps) {
  const primary = animations.findLast(({ type }) => type !== "attention");
  const emphasis = animations.findLast(({ type }) => type === "attention");
  const isHidden = !visible && !animating;
  if (isHidden && !primary && !emphasis) return null;
  const isMedia = element.type === "video" || element.type === "audio";
  const link = element.link?.target.trim() ? element.link : undefined;
  const isPressed = isMedia || link !== undefined || PRESSED.has(element.type);

  const press = (event: MouseEvent) => {
    const anchor = event.target instanceof Element ? event.target.closest("a[href]") : null;
    const target = anchor ? linkFromHref(anchor.getAttribute("href")!) : link;
    if (anchor || link) event.preventDefault();
    if (anchor || link || isMedia) event.stopPropagation();
    if (target) onActivateLink(target);
  };
  return (
    // what can be reached by keyboard is within: links and players
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions
    <div
      data-slideshow-element-id={element.id}
      data-slideshow-element-layer="static"
      data-slideshow-controls={isMedia || link ? "true" : undefined}
      style={{
        ...frameStyle(element),
        pointerEvents: isPressed ? "auto" : "none",
        cursor: link && "pointer",
        // it stays mounted, so that its picture is there when it comes in
        visibility: isHidden ? "hidden" : undefined,
      }}
      onClick={isPressed ? press : undefined}
      onMouseDown={isMedia ? (event) => event.stopPropagation() : undefined}
    >
      <div
        className="kivslide-show-layer"
        data-slideshow-element-layer="animation-primary"
        style={animating && primary ? animationStyle(primary) : undefined}
      >
        <div
          className="kivslide-show-layer"
          data-slideshow-element-layer="animation-attention"
          style={animating && emphasis ? animationStyle(emphasis) : undefined}
        >
          {/* nor is a film heard before it has come in, or after it has left */}
          <ElementContent element={element} mode={isMedia && (isWaiting || isHidden) ? "small" : "show"} />
        </div>
      </div>
    </div>
  );
});
