/*
 * Shows one card of the deck at a time with its progress, the controls to turn pages and, for
 * those who may change records, two buttons to say whether they know it. State and actions come
 * from useFlashcardDeck; the components here only call them and draw the result. Keys pressed on
 * the card and clicks on the buttons end in the same actions. When another card comes up, the card
 * component is mounted anew and decides whether to take the focus.
 */
import { ArrowLeft, ArrowRight, Check, RotateCcw, Shuffle, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { useRecord, useSurface } from "#src/tables/data/scope.tsx";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";
import { ViewOperatorBar } from "#src/tables/panels/viewOperatorBar.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { isFocusLost } from "#src/ui/focus.ts";
import { MeterBar } from "#src/ui/meter.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { ViewBodyProps } from "../pane/viewBody.tsx";
import { useFlashcardDeck } from "./useFlashcardDeck.ts";

/** Learns what a table holds: a card shows one field, and another one on its back. */
export function FlashcardView({ isEmbedded = false }: ViewBodyProps) {
  const { t } = useTranslation("view");
  const cards = useFlashcardDeck();
  // Tells a view that has no cards from one whose records are still on their way: the first shows
  // a notice, the second a spinner.
  const isRead = useSurface(({ status }) => status === "ready");
  const { deck, front, back, cardId } = cards;
  // Counts the cards of the deck, not the rows of the view; the position, the meter and the
  // disabled states of the buttons all go by it.
  const count = deck.cards.length;
  const press = (event: KeyboardEvent) => {
    // buttons have keys of their own
    if (event.target !== event.currentTarget) return;
    // The card is a div with the role of a button, so the browser doesn't turn Space and Enter
    // into a click and they are handled here.
    if (event.key === " " || event.key === "Enter") cards.flip();
    else if (event.key === "ArrowRight") cards.goBy(1);
    else if (event.key === "ArrowLeft") cards.goBy(-1);
    else return;
    // Reached only for the keys handled above. It keeps Space and the arrows from scrolling as
    // well, while Tab and the rest keep their usual effect.
    event.preventDefault();
  };

  // The card needs both sides and a card id. Its key is that id, so moving on mounts a new card,
  // and its focus effect runs again; without the key the effect would run for the first card only.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {!isEmbedded && (
        <div className="@container/grid flex h-9 shrink-0 items-center gap-2 px-3 select-none">
          <div className="flex min-w-0 flex-1 items-center overflow-clip [overflow-clip-margin:3px]">
            <ViewOperatorBar />
          </div>
          <IconButton label={t("flashcard.shuffle", "重新洗牌")} disabled={count < 2} onClick={cards.shuffle}>
            <Shuffle size={16} />
          </IconButton>
          <IconButton
            label={t("flashcard.startOver", "从头开始")}
            disabled={count === 0}
            onClick={cards.startOver}
          >
            <RotateCcw size={16} />
          </IconButton>
        </div>
      )}
      {!front || !back || cardId === undefined ? (
        isRead ? (
          <EmptyState className="m-auto" icon="list" title={t("flashcard.empty", "没有卡片")} />
        ) : (
          <Spinner size={20} late className="m-auto text-muted" />
        )
      ) : (
        <div className="flex min-h-0 flex-1 flex-col items-center justify-center-safe gap-4 overflow-y-auto p-4">
          <div className="flex w-full max-w-[560px] items-center gap-3 text-sm text-muted">
            <span className="tabular-nums">
              {deck.index + 1} / {count}
            </span>
            <MeterBar
              className="flex-1"
              value={cards.masteredCount}
              max={count}
              aria-label={t("flashcard.mastered", "已掌握：{{count}}", { count: cards.masteredCount })}
            />
            <span>{t("flashcard.mastered", "已掌握：{{count}}", { count: cards.masteredCount })}</span>
          </div>
          <Card key={cardId} id={cardId} cards={cards} sides={[front, back]} onKeyDown={press} />
          <div className="flex items-center gap-2">
            <IconButton
              label={t("flashcard.previous", "上一张")}
              disabled={deck.index === 0}
              onClick={() => cards.goBy(-1)}
            >
              <ArrowLeft size={16} />
            </IconButton>
            {cards.mayMark && (
              <>
                <Button icon={<X size={16} />} onClick={() => void cards.mark(false)}>
                  {t("flashcard.notYet", "还不会")}
                </Button>
                <Button icon={<Check size={16} />} onClick={() => void cards.mark(true)}>
                  {t("flashcard.known", "已掌握")}
                </Button>
              </>
            )}
            <IconButton
              label={t("flashcard.next", "下一张")}
              disabled={deck.index >= count - 1}
              onClick={() => cards.goBy(1)}
            >
              <ArrowRight size={16} />
            </IconButton>
          </div>
        </div>
      )}
    </div>
  );
}

interface CardProps {
  id: string;
  cards: ReturnType<typeof useFlashcardDeck>;
  /**
   * Order matters: index 0 is the front and index 1 the back, and isFlipped picks between them.
   */
  sides: readonly [front: TableField, back: TableField];
  onKeyDown: (event: KeyboardEvent) => void;
}

function Card({ id, cards, sides, onKeyDown }: CardProps) {
  const { t } = useTranslation("view");
  const words = useRecordWords();
  // May be undefined for the id; then the frame and the field's name are drawn without a value.
  const record = useRecord(id);
  const { isFlipped } = cards.deck;
  const field = sides[isFlipped ? 1 : 0];
  const box = useRef<HTMLDivElement>(null);
  // the next card has the keyboard, unless the person works somewhere else with it
  useEffect(() => {
    // A button clicked with the mouse has the focus but doesn't match :focus-visible. After a
    // click on "next" the card therefore takes the focus, and the arrow keys work at once. A
    // button reached by Tab keeps it, so pressing Enter again goes on from there.
    const { activeElement } = document;
    const isPressed = activeElement instanceof HTMLButtonElement && !activeElement.matches(":focus-visible");
    // When a focused card is replaced, its element leaves the document and the focus goes with it;
    // this hands it to the new card, so a run of arrow presses isn't broken. Focus in a text field
    // elsewhere is left alone.
    if (isFocusLost() || isPressed) box.current?.focus();
  }, []);
  // Without a mastery field the value is undefined, and only the person's own mark can bring the
  // check sign. The hook looks up that mark for the current card, which is the one drawn here.
  const isMastered = cards.isMastered(cards.masteryFieldId && record?.fields[cards.masteryFieldId]);
  return (
    <div
      ref={box}
      role="button"
      tabIndex={0}
      aria-label={t("flashcard.flip", "翻面")}
      aria-pressed={isFlipped}
      className="relative flex min-h-72 w-full max-w-[560px] shrink-0 cursor-pointer flex-col rounded-card bg-raised p-6 shadow-raised"
      onClick={cards.flip}
      onKeyDown={onKeyDown}
    >
      <span className="flex items-center gap-2 text-sm text-muted">
        <span className="flex-1 truncate">{field.name}</span>
        {isMastered && (
          <Check size={16} aria-label={t("flashcard.known", "已掌握")} className="text-success" />
        )}
      </span>
      <div
        aria-live="polite"
        className="flex flex-1 items-center justify-center text-center text-lg break-words"
      >
        {record && <CellValueContent field={field} value={record.fields[field.id]} words={words} />}
      </div>
      {cards.tags && record && (
        <CellValueContent
          field={cards.tags}
          value={record.fields[cards.tags.id]}
          words={words}
          isSingleLine
        />
      )}
    </div>
  );
}
