import { memo, useMemo } from "react";
import type { ElementLink, Presentation, SlideAnimation, SlidePage } from "#protocol/slides/model.ts";
import { SlideSheet } from "../elements/slidePageView.tsx";
import { hiddenAfter, stepsOf } from "./flow.ts";
import { ShowElement } from "./showElement.tsx";

export interface ShowPageProps extends Pick<Presentation, "theme" | "canvasWidth" | "canvasHeight"> {
  page: SlidePage;
  scale: number;
  /** How many of the page's steps have begun. */
  begun: number;
  /** Whether the last of these steps is playing. */
  isPlaying?: boolean;
  /** Whether the page stands ready beside the one that shows. */
  isWaiting?: boolean;
  onActivateLink: (link: ElementLink) => void;
}

/** A page of the show, as far as it has been shown. */
export const ShowPage = memo(function ShowPage({
  page,
  begun,
  isPlaying = false,
  isWaiting = false,
  onActivateLink,
  ...sheet
}: ShowPageProps) {
  const hidden = useMemo(() => hiddenAfter(page, begun), [page, begun]);
  const own = useMemo(() => Map.groupBy(page.animations ?? [], ({ elId }) => elId), [page]);
  const played = useMemo(() => {
    const effects = isPlaying ? stepsOf(page)[begun - 1]?.effects : undefined;
    return Map.groupBy<string, SlideAnimation>(effects ?? [], ({ elId }) => elId);
  }, [page, begun, isPlaying]);
  const isShown = ({ visible }: { visible?: boolean }) => visible !== false;
  const shared = { isWaiting, onActivateLink };
  return (
    <SlideSheet page={page} mode="show" {...sheet}>
      {page.masterElements?.filter(isShown).map((element) => (
        <ShowElement key={element.id} element={element} visible {...shared} />
      ))}
      {page.elements.filter(isShown).map((element) => {
        const playing = played.get(element.id);
        return (
          <ShowElement
            key={element.id}
            element={element}
            visible={!hidden.has(element.id)}
            animating={playing !== undefined}
            animations={playing ?? own.get(element.id)}
            {...shared}
          />
        );
      })}
    </SlideSheet>
  );
});
