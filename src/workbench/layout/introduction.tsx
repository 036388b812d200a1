/*
 * Draws a still picture of the product in SVG with one translated sentence under it. The picture
 * is put together from a frame, a conversation on the left and a table on the right, which share
 * one coordinate system of 480 by 300. Their lines of text are rounded bars, coloured by theme
 * classes on the bar itself or on the group around it.
 */
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";

/** Says beside the sign-in what Norvane is, and stays out of its way. */
export function Introduction({ className }: { className?: string }) {
  const { t } = useTranslation("auth");
  return (
    <aside
      className={cx("flex-col items-center justify-center gap-8 overflow-hidden p-8 select-none", className)}
    >
      <Workbench />
      <p className="max-w-90 text-center text-lg text-balance text-muted">
        {t("introduction.text", "和 Agent 对话，并在同一个窗口里修改它们读到和做出的内容。")}
      </p>
    </aside>
  );
}

/** A conversation, and beside it the table in which the agent has just filled in a row. */
function Workbench() {
  // Every coordinate below counts in units of this view box; the classes alone decide the size on
  // screen. The picture is hidden from screen readers, which get the sentence instead.
  return (
    <svg
      viewBox="0 0 480 300"
      aria-hidden
      className="w-full max-w-120 rounded-[10px] border border-line bg-surface shadow-floating"
    >
      <g className="fill-line">
        <rect width="480" height="1" y="28" />
        <rect width="1" height="272" x="176" y="28" />
        <Bar x={28} y={11} width={52} />
        <circle cx="462" cy="14" r="6" />
      </g>
      <rect x="12" y="9" width="10" height="10" rx="3" className="fill-accent" />
      <Conversation />
      <Table />
    </svg>
  );
}

/**
 * The three finished steps take their height from the list of y values and their width from a
 * second list by the same index, so a fourth step needs an entry in both.
 */
function Conversation() {
  return (
    <>
      <rect x="60" y="44" width="102" height="34" rx="9" className="fill-sunken" />
      <g className="fill-line-strong">
        <Bar x={70} y={53} width={82} />
        <Bar x={70} y={64} width={50} />
        {[100, 118, 136].map((y, step) => (
          <g key={y}>
            <path d={`M14 ${y + 3} l2.5 2.5 l5 -5`} className="fill-none stroke-success" strokeWidth="1.5" />
            <Bar x={30} y={y} width={[96, 74, 110][step]!} />
          </g>
        ))}
      </g>
      <g className="fill-accent">
        <circle cx="18" cy="157" r="3" />
        <Bar x={30} y={154} width={64} />
      </g>
      <rect x="12.5" y="260.5" width="151" height="27" rx="7" className="fill-none stroke-line-strong" />
      <rect x="146" y="267" width="13" height="13" rx="4" className="fill-accent" />
    </>
  );
}

/**
 * Left edges of the bars in each column. The narrowest gap is 80, and a bar is at most 65 wide, so
 * neighbours don't touch.
 */
const COLUMNS = [200, 290, 370];
/**
 * Tops of the bars, 28 apart, the header first. The highlight relies on that distance: for the row
 * at 200 it runs from 189 to 217, exactly from the rule under the row at 172 to its own.
 */
const ROWS = [116, 144, 172, 200, 228];
/**
 * An index into ROWS, not a y value. It has to stay within the list, since the lookups below
 * assert that there is an entry.
 */
const FILLED_ROW = 3;

/**
 * Bar widths look irregular but come out the same at each drawing, as they follow from row and
 * column: row 3, column 2 gives 51 + 46 = 97, whose rest by 30 is 7, so 43 wide. The highlight
 * fades in by CSS alone when it first appears.
 */
function Table() {
  return (
    <>
      <Bar x={200} y={50} width={120} height={9} className="fill-foreground/70" />
      <Bar x={200} y={70} width={210} className="fill-line-strong" />
      <g className="transition-opacity delay-500 duration-700 starting:opacity-0">
        <rect x="190" y={ROWS[FILLED_ROW]! - 11} width="276" height="28" rx="5" className="fill-accent/12" />
        <rect x="190" y={ROWS[FILLED_ROW]! - 11} width="2" height="28" className="fill-accent" />
      </g>
      {ROWS.map((y, row) => (
        <g
          key={y}
          className={row === FILLED_ROW ? "fill-accent" : row === 0 ? "fill-faint" : "fill-line-strong"}
        >
          {COLUMNS.map((x, column) => (
            <Bar key={x} x={x} y={y} width={row === 0 ? 36 : 36 + ((row * 17 + column * 23) % 30)} />
          ))}
          <rect x="190" y={y + 17} width="276" height="1" className="fill-line" />
        </g>
      ))}
    </>
  );
}

/**
 * Without a class of its own a bar inherits the fill of the group around it, which is how whole
 * rows change colour at once.
 */
interface BarProps {
  x: number;
  y: number;
  width: number;
  height?: number;
  className?: string;
}

/** A line of text, from too far away to read. */
function Bar({ height = 6, ...rest }: BarProps) {
  return <rect height={height} rx={height / 2} {...rest} />;
}
