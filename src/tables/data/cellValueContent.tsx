/*
 * Turns a cell's value into markup for reading. The value is formatted as text once, and then the
 * field's type, and after that its class, decides whether it becomes a check mark, stars, chips, a
 * link or plain text. The order of these tests matters, since the early returns take out values
 * that the later branches are not made for. The single-line flag is handed down to the text parts,
 * which cut and carry a title, or wrap; for chips it limits how many are drawn.
 */
import { Check, Star } from "lucide-react";
import { type ReactNode, useContext } from "react";
import { classOfField, isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { cx } from "#src/ui/className.ts";
import { choiceChipStyle } from "#src/ui/colors.ts";
import { LinkContext } from "#src/ui/linkContext.ts";
import { type CellWords, choiceOf, formatCellDisplayText, type ShownField } from "./cellDisplay.ts";

interface CellValueContentProps {
  field: ShownField;
  value: CellValue | null | undefined;
  words: CellWords;
  /** Whether the text is cut at the end of its line, instead of going on in the next one. */
  isSingleLine?: boolean;
}

const MOST_STARS = 10;
/** How many values show in one line. */
const MOST_CHIPS = 2;

/** A cell as cards, lists and the history show it: to be read, not to be edited. */
export function CellValueContent({ field, value, words, isSingleLine = false }: CellValueContentProps) {
  // The dash stands before the spread, so an emptyLabel among the words replaces it. The text also
  // serves as label of the stars and as title of the "+n" behind the chips.
  const text = formatCellDisplayText(value, field, { emptyLabel: "—", ...words });
  const type = field.field_type;
  // Comes before the test for emptiness, so a checkbox without a value shows the empty box and not
  // the dash. Only a real true counts as checked.
  if (type === "checkbox") return <CheckedMark isChecked={value === true} />;
  // Empty values must leave before the select branch, where [value].flat() would make a chip even
  // of null.
  if (isEmptyValue(value)) return <span className="text-muted">{text}</span>;
  // A rating below 1, or one that is no number, fails this comparison and goes on to the switch. A
  // rating of 3.7 draws three stars, while its label keeps the formatted text.
  if (type === "rating" && Number(value) >= 1)
    return <Stars count={Math.floor(Number(value))} label={text} />;
  switch (classOfField(type)) {
    case "select":
    case "multi_select": {
      // Makes one value and a list alike: "a" and ["a"] both become ["a"]. The values are also the
      // React keys, so they have to differ within a cell.
      const chosen = [value].flat().map(String);
      // With five choices in a single line, two chips remain and "+3" follows, whose title holds
      // the whole text.
      const shown = isSingleLine ? chosen.slice(0, MOST_CHIPS) : chosen;
      return (
        <span className={cx("flex min-w-0 gap-1", isSingleLine ? "[&>*]:shrink" : "flex-wrap")}>
          {shown.map((item) => (
            <ChoiceChip key={item} field={field} value={item} />
          ))}
          {chosen.length > shown.length && (
            <span title={text} className="min-w-fit text-muted tabular-nums">
              +{chosen.length - shown.length}
            </span>
          )}
        </span>
      );
    }
    case "attachment":
      return (
        <Words
          isSingleLine={isSingleLine}
          text={text}
          className={type === "link" ? undefined : "text-muted"}
        />
      );
    case "date":
    case "number":
      return (
        <Words
          isSingleLine={isSingleLine}
          text={text}
          className={cx("tabular-nums", isSystemField(type) && "text-muted")}
        />
      );
    default:
      return type === "url" ? (
        <Address isSingleLine={isSingleLine} text={text} />
      ) : (
        <Words isSingleLine={isSingleLine} text={text} />
      );
  }
}

export function ChoiceChip({ field, value }: { field: ShownField; value: string }) {
  const choice = choiceOf(field, value);
  return (
    <span
      title={choice.label}
      className="max-w-full shrink-0 truncate rounded-control px-1.5 text-sm leading-5"
      style={choiceChipStyle(choice)}
    >
      {choice.label}
    </span>
  );
}

function CheckedMark({ isChecked }: { isChecked: boolean }) {
  return (
    <span
      role="img"
      aria-label={isChecked ? "✓" : "✗"}
      className={cx(
        "inline-flex size-4 items-center justify-center align-middle",
        isChecked ? "text-success" : "rounded-[4px] border border-line",
      )}
    >
      {isChecked && <Check size={16} aria-hidden />}
    </span>
  );
}

/**
 * The cap limits only the icons: a count of 15 draws ten stars, and the label still tells the
 * value.
 */
function Stars({ count, label }: { count: number; label: string }) {
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className="inline-flex h-[1lh] items-center align-top text-warning-mark"
    >
      {Array.from({ length: Math.min(count, MOST_STARS) }, (_, index) => (
        <Star key={index} size={14} fill="currentColor" aria-hidden />
      ))}
    </span>
  );
}

interface WordsProps {
  text: string;
  isSingleLine: boolean;
  className?: string | undefined;
}

/**
 * A title is needed only where the text may be cut; wrapped text is there in full.
 */
const Words = ({ text, isSingleLine, className }: WordsProps): ReactNode => (
  <span title={isSingleLine ? text : undefined} className={cx(lines(isSingleLine), className)}>
    {text}
  </span>
);

/**
 * Truncation needs a block, because overflow has no effect on an inline span. The wrapping form
 * keeps the line breaks of the text.
 */
const lines = (isSingleLine: boolean) =>
  isSingleLine ? "block truncate" : "break-words whitespace-pre-wrap";

/** An address, which can be pressed only when it leads to a page or a mailbox. */
function Address({ text, isSingleLine }: WordsProps) {
  // Read before the early return below, as React needs the same hooks in the same order at each
  // render.
  const open = useContext(LinkContext);
  // "example.com" has none of these beginnings and stays plain text; as an href the browser would
  // take it for a path within the app.
  if (!/^(https?:\/\/|mailto:)/i.test(text)) return <Words text={text} isSingleLine={isSingleLine} />;
  return (
    <a
      href={text}
      title={text}
      className={cx(
        "underline decoration-mark underline-offset-2",
        isSingleLine ? "block truncate" : "break-all",
      )}
      onClick={(event) => {
        // the card or row below opens something else
        event.stopPropagation();
        // Without this the browser would follow the href itself, besides the call of the function
        // from the context.
        event.preventDefault();
        open(text);
      }}
      // the wheel's button would open a bare window
      onAuxClick={(event) => event.button === 1 && event.preventDefault()}
    >
      {text}
    </a>
  );
}
