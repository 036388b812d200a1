/*
 * Draws a coloured frame around what each peer on the current page has selected, with a name tag
 * on the first frame drawn for that peer. Peers on other pages, or with nothing selected, are
 * dropped first; the ids of the rest are looked up among the page's elements. The boxes found stay
 * in page units until onScreen scales them by the zoom.
 */
import { PencilLine } from "lucide-react";
import type { SlideElement } from "#protocol/slides/model.ts";
import { collabUserColor } from "#src/realtime/collabDocument.ts";
import { cellBox } from "../../elements/tables/structure.ts";
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { useCanvasLive } from "../canvasTools.ts";
import type { SlidePeer } from "../peers.ts";
import { onScreen } from "./selectionFrame.tsx";

export interface RemotePeerSelectionsProps {
  peers: readonly SlidePeer[];
  currentPageId: string | undefined;
  elements: readonly SlideElement[];
}

/** What the others have selected on this page, each in their colour. */
export function RemotePeerSelections({ peers, currentPageId, elements }: RemotePeerSelectionsProps) {
  const zoom = useSlideEditorStore((deck) => deck.zoom);
  const refused = useCanvasLive((live) => live.refused);
  const shown = peers.filter(({ pageId, elementIds }) => pageId === currentPageId && elementIds.length > 0);
  if (shown.length === 0) return null;
  const byId = new Map(elements.map((element) => [element.id, element]));
  return shown.map(({ userId, userName, userColor, userType, elementIds, editing, cell }) => {
    // With `||` an empty colour, too, falls back to the one derived from the user's id.
    const color = userColor || collabUserColor(userId);
    const boxes = elementIds.flatMap((id) => {
      const element = byId.get(id);
      // An id that isn't on this page, or an element less than 1 unit wide or high, gives no box.
      // The name then moves to the next box that is left.
      if (!element || element.width < 1 || element.height < 1) return [];
      const place = cell && element.type === "table" ? cellBox(element, cell) : undefined;
      // A cell's box counts from its table's corner: a cell at x 40 in a table at x 100 is framed
      // at 140. Without a cell box the whole element is framed.
      return [place ? { ...place, id, x: element.x + place.x, y: element.y + place.y } : element];
    });
    return boxes.map(({ id, x, y, width, height }, at) => (
      <div
        key={`${userId} ${id}`}
        data-testid="slide-peer"
        className="absolute z-1 rounded-[2px] border-2"
        style={{ ...onScreen({ x, y, width, height }, zoom), borderColor: color }}
      >
        {at === 0 && (
          <span
            // whoever wants to write there, too, has their eyes led to the name
            key={refused?.id === editing ? refused?.count : 0}
            className="absolute -left-px animate-pop flex items-center gap-1 rounded-[4px] rounded-bl-none px-1.5 text-xs whitespace-nowrap text-white"
            // at the page's upper edge there is no room above it
            style={{ background: color, top: y * zoom < 22 ? 0 : -22 }}
          >
            {userType === "agent" && <span className="rounded-[3px] bg-white/25 px-1 text-2xs">AI</span>}
            {userName}
            {editing && <PencilLine size={11} aria-hidden />}
          </span>
        )}
      </div>
    ));
  });
}
