import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { Presentation } from "#protocol/slides/model.ts";
import type { CollabPeer } from "#src/realtime/collabProvider.ts";
import { SlideCanvas } from "../canvas/slideCanvas.tsx";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";

export interface SlideEditorViewProps {
  /** Another one than the deck shows takes its place there. */
  data: Presentation;
  /** Stands at the right end of the bar. */
  topBarActions?: ReactNode;
  /** Others who have the deck open. */
  remotePeers?: readonly CollabPeer[];
}

/** The bar above the page, and the page. */
export function SlideEditorView({ data, topBarActions }: SlideEditorViewProps) {
  const { t } = useTranslation("kivslide");
  const { store, history } = useDeck();
  useEffect(() => {
    if (data === store.getState().presentation) return;
    store.getState().setPresentation(data);
    history.getState().clear();
  }, [data, store, history]);
  const name = useSlideEditorStore((deck) => deck.presentation?.name);
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="@container/bar flex h-10 shrink-0 items-center gap-2 pr-2 pl-5 select-none">
        <span className="truncate font-semibold">{name || t("untitled")}</span>
        <span className="flex-1" />
        {topBarActions}
      </header>
      <SlideCanvas />
    </div>
  );
}
