import type { CollabPeer } from "#src/realtime/collabProvider.ts";
import type { Deck } from "../store/deck.ts";
import type { SlideEditorStore } from "../store/state.ts";
import type { SlideSession } from "./createSession.ts";

/** Where somebody is in a deck, as their windows tell the others. */
interface SlideCursor {
  module: "kivslide";
  pageId: string;
  elementIds: readonly string[];
  /** The element in which they are writing: its text goes as a whole, so nobody else writes there meanwhile. */
  editing?: string;
  /** The only cell of a table in which the person is. */
  cell?: string;
  /** The page to whose notes they are writing, which go as a whole, too. */
  notes?: string;
  timestamp: number;
}

/** Tells the others where the person is in this pane, until the returned function is called. */
export function sharePlace({ store }: Deck, session: SlideSession): () => void {
  let told = "";
  let people = session.people();
  const tell = () => {
    const { presentation, currentPageIndex, selectedElementIds, notesPageId } = store.getState();
    const pageId = presentation?.pages[currentPageIndex]?.id;
    const place = pageId && {
      module: "kivslide" as const,
      pageId,
      elementIds: selectedElementIds,
      ...writingPlace(store.getState()),
      ...(notesPageId && { notes: notesPageId }),
    };
    const text = JSON.stringify(place);
    if (text === told && people === session.people()) return;
    [told, people] = [text, session.people()];
    const cursor: SlideCursor | null = place ? { ...place, timestamp: Date.now() } : null;
    people?.setAwarenessField("cursor", cursor);
  };

  /** Has one of two make way who have begun to write in the same element or notes at once. */
  const giveWay = (peers: readonly CollabPeer[]) => {
    const place = writingPlace(store.getState());
    const own = people?.getYDoc().clientID ?? 0;
    const { notesPageId } = store.getState();
    const first = peers.flatMap(({ clientId, cursor }) =>
      clientId < own && cursor ? [cursor as unknown as SlideCursor] : [],
    );
    if (place && first.some(({ editing, cell }) => editing === place.editing && cell === place.cell))
      store.getState().setEditing(null);
    if (notesPageId && first.some(({ notes }) => notes === notesPageId))
      store.setState({ notesPageId: null });
  };

  let endPeople: (() => void) | undefined;
  const follow = () => {
    if (!endPeople) endPeople = session.people()?.subscribeAwareness(giveWay);
    tell();
  };
  const endings = [store.subscribe(tell), session.store.subscribe(follow)];
  follow();
  return () => {
    for (const end of endings) end();
    endPeople?.();
    people?.setAwarenessField("cursor", null);
  };
}

/** The place where the person writes. In a table of which several cells are chosen, nobody does. */
function writingPlace(state: SlideEditorStore): Pick<SlideCursor, "editing" | "cell"> | undefined {
  const { editingElementId: editing, editingCellId: cell, currentPage } = state;
  if (!editing) return undefined;
  if (cell) return { editing, cell };
  const isTable = currentPage()?.elements.find(({ id }) => id === editing)?.type === "table";
  return isTable ? undefined : { editing };
}
