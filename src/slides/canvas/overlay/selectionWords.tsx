import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { useLayerLook } from "../../frame/sidebar/useLayerLook.tsx";

/** How many selected elements are read out one by one. */
const MOST_NAMED = 5;

/** Says what is selected to those who don't see the frame around it. */
export function SelectionWords() {
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const selectedIds = useSlideEditorStore((deck) => deck.selectedElementIds);
  const look = useLayerLook();
  const selected = (page?.elements ?? []).filter(({ id }) => selectedIds.includes(id));
  const names = selected.slice(0, MOST_NAMED).map((element) => look(element).label);
  return (
    <span role="status" className="sr-only">
      {selected.length > MOST_NAMED ? selected.length : names.join(", ")}
    </span>
  );
}
