/*
 * Draws each picture that is still arriving, partly transparent in its box and with a spinner, and
 * follows the zoom of the deck.
 */
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useCanvasLive } from "../canvasTools.ts";
import { onScreen } from "./selectionFrame.tsx";

/** Pictures that aren't stored yet, where they will be. */
export function ArrivingImages() {
  const arriving = useCanvasLive((live) => live.arriving);
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  // Once id and address are taken out, what remains is the box that onScreen places.
  return arriving.map(({ id, address, ...box }) => (
    <div key={id} className="absolute grid place-items-center" style={onScreen(box, zoom)}>
      <img src={address} alt="" className="absolute size-full opacity-60" />
      <Spinner size={20} late className="text-muted" />
    </div>
  ));
}
