/*
 * Keeps a deck in step with the rows of the shown view and gives the component the actions on it.
 * Each change of the rows reads the ids again and lays them over the deck before; the result is
 * kept in the window's memory for whoever comes back. Marks go into the deck at once and, where
 * the view names a mastery field, into the record too, and are taken back if that fails. The count
 * of mastered cards then comes from the table's statistics instead of the marks.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { latestOnly } from "#src/services/flow.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { readStatistics } from "#src/tables/data/statistics.ts";
import { queryOf } from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";
import {
  type Deck,
  EMPTY_DECK,
  flip,
  goTo,
  isMastered,
  layCards,
  markCard,
  resumeDeck,
  shuffleCards,
  startOver,
} from "./deck.ts";

const log = createLogger("Flashcards");

/** The cards of the view that shows, and what the person does with them. Null until it names both sides. */
export function useFlashcardDeck() {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const { rows, session } = surface;
  const view = useShownView();
  const fields = useTable((state) => state.fields);
  const version = useTable((state) => state.version);
  const mayChange = useTable(({ rights }) => rights.records);
  const [deck, setDeck] = useState(EMPTY_DECK);
  // Used only with a mastery field; it is the number of records checked in the view, as last
  // counted.
  const [masteredThere, setMasteredThere] = useState(0);
  const { front_field, back_field, mastery_field, tags_field, auto_shuffle } = view?.config ?? {};
  // An id that is unset or belongs to a removed field finds nothing, so the side is undefined.
  const fieldNamed = (id: unknown): TableField | undefined => fields.find((field) => field.id === id);
  const [front, back, mastery] = [front_field, back_field, mastery_field].map(fieldNamed);
  const isShuffled = auto_shuffle === true;
  const viewId = view?.id;
  const name = `flashcards ${viewId}`;

  useEffect(() => {
    // A slow reading may end after a newer one has begun; its ids are then dropped, so an older
    // list can't overwrite a newer deck.
    const readings = latestOnly();
    const read = async () => {
      const isLatest = readings.start();
      // With no rows the range would run from 0 to -1, so an empty list is used without asking.
      const ids = rows.count > 0 ? await rows.idsBetween(0, rows.count - 1) : [];
      if (!isLatest()) return;
      // Laying has to start from the latest deck, as the person may have turned cards during the
      // wait. Only an empty deck takes up what the window remembers; later readings would
      // otherwise throw the person back.
      setDeck((before) => {
        const laid = layCards(before, ids, isShuffled);
        const isFirst = before.cards.length === 0;
        return isFirst ? resumeDeck(laid, readFromWindow(name) as Partial<Deck>) : laid;
      });
    };
    const readSafely = () =>
      void read().catch((error: unknown) => log.warn("the cards can't be read:", error));
    rows.want(0, 0);
    readSafely();
    const stop = rows.subscribe(readSafely);
    return () => {
      stop();
      readings.cancel();
    };
  }, [rows, isShuffled, name]);

  const masteryId = mastery?.id;
  useEffect(() => {
    // An empty deck isn't kept, or the first drawing would overwrite the remembered place before
    // the ids have been read.
    const { cards, index, marks } = deck;
    // what the records say of themselves may change until somebody is back
    if (cards.length > 0) keepInWindow(name, { cards, index, marks: masteryId ? {} : marks });
  }, [name, deck, masteryId]);

  useEffect(() => {
    if (!viewId || !masteryId) return undefined;
    const counts = latestOnly();
    const isLatest = counts.start();
    // Counting runs again with each new version of the table, so a saved mark reaches the number
    // that way.
    const columns = [{ field_id: masteryId, func: "Checked" as const }];
    readStatistics(surface, viewId, { columns, query: queryOf(surface) }).then(
      ({ values }) => isLatest() && setMasteredThere(Number(values[masteryId] ?? 0)),
      (error: unknown) => log.warn("mastered cards aren't counted:", error),
    );
    return counts.cancel;
  }, [surface, viewId, masteryId, version]);

  const cardId = deck.cards[deck.index];
  const mark = async (isKnown: boolean) => {
    if (!mayChange || !cardId) return;
    // The mark shows and the next card comes before anything is saved. Without a mastery field it
    // ends here, and the mark lives in the deck alone.
    setDeck((before) => markCard(before, isKnown));
    if (!mastery) return;
    // Removes the mark entirely, so that the record's own value counts again. The index isn't
    // touched: the person stays at the card they have moved on to.
    const takeBack = () =>
      setDeck((before) => {
        const { [cardId]: _, ...marks } = before.marks;
        return { ...before, marks };
      });
    const failed = t("flashcard.notSaved", "掌握状态保存失败");
    try {
      const { refused } = await editCells(session, [
        { recordId: cardId, fieldId: mastery.id, value: isKnown },
      ]);
      // A call that succeeds can still have refused the cell, so both this and a thrown error take
      // the mark back.
      if (refused.length === 0) return;
      takeBack();
      toast.error(failed, { description: refused[0]!.message });
    } catch (error) {
      takeBack();
      toast.error(failureText(error, failed));
    }
  };

  return {
    /** The field of a card's front; undefined where the view names none, or one that has gone. */
    front,
    back,
    tags: fieldNamed(tags_field),
    deck,
    cardId,
    mayMark: mayChange,
    masteredCount: mastery ? masteredThere : Object.values(deck.marks).filter(Boolean).length,
    isMastered: (value: unknown) => cardId !== undefined && isMastered(deck.marks[cardId], value),
    masteryFieldId: masteryId,
    flip: () => setDeck(flip),
    // Counts from the latest deck, so quick presses add up: two steps forward from index 2 lead to
    // 4, and goTo stops at either end.
    goBy: (steps: number) => setDeck((before) => goTo(before, before.index + steps)),
    mark,
    // The wrapper drops the click event, which would otherwise arrive as the second argument's
    // candidate or the deck itself.
    shuffle: () => setDeck((before) => shuffleCards(before)),
    // Clears the marks of the deck and goes to its first card; values already saved in the records
    // stay.
    startOver: () => setDeck(startOver),
  };
}
