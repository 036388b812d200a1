import { useMemo } from "react";
import type { CellWords } from "#src/tables/data/cellDisplay.ts";
import { type TablePerson, useTableMemberDisplayNames } from "#src/tables/data/members.ts";
import { useShownView, useTable } from "#src/tables/data/scope.tsx";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";
import { type CardLayout, cardLayout } from "./cardLayout.ts";

/** What all cards of a view have in common. */
export interface CardScene {
  layout: CardLayout;
  words: CellWords;
  people: ReadonlyMap<string, TablePerson>;
}

/** The same until something in it changes, so that cards are only drawn when they differ. */
export function useCardScene(): CardScene | undefined {
  const view = useShownView();
  const fields = useTable((state) => state.fields);
  const words = useRecordWords();
  const { people } = useTableMemberDisplayNames();
  return useMemo(
    () =>
      view && {
        layout: cardLayout(view, fields),
        words,
        people: new Map(people.map((person) => [person.id, person])),
      },
    [view, fields, words, people],
  );
}
