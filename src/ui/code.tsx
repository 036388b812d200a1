import { type ReactNode, type Ref, useEffect, useMemo, useRef } from "react";
import { cx } from "./className.ts";
import { CopyButton } from "./copy.tsx";
import type { Token } from "./text/highlight.ts";
import { useTokens } from "./text/tokens.ts";
import { VirtualList, type VirtualListHandle } from "./virtualList.tsx";

export { useTokens } from "./text/tokens.ts";
export type { Token } from "./text/highlight.ts";

/** Loads the colouring of code for editors, which colour their text by themselves. */
export const loadHighlighter = async () => (await import("./text/highlight.ts")).highlightLines;

type LineMark = "added" | "removed" | "new";

export interface CodeProps {
  text: string;
  /** The language's name or a file's ending: "ts", "python", "yml". Unknown ones stay in one colour. */
  language?: string;
  /** The lines' numbers: true counts from 1; a list gives each line's own, as a change needs it. */
  numbers?: boolean | readonly (number | undefined)[];
  /** The mark of each line: what a change added or removed, or a thin one at what is new in a file. */
  marks?: readonly (LineMark | undefined)[];
  /** Whether long lines break instead of scrolling. */
  wrap?: boolean;
  className?: string;
}

/** Code to read, as high as its lines. It shows at once and gets its colours when the grammars have loaded. */
export function Code({ className, wrap = false, ...rest }: CodeProps) {
  const lines = useLines(rest);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- what is too wide or long scrolls by keys, too
    <pre tabIndex={0} className={cx("overflow-x-auto py-2 font-mono text-sm -outline-offset-2", className)}>
      <code
        className={cx("block", wrap ? "[overflow-wrap:anywhere] whitespace-pre-wrap" : "w-max min-w-full")}
      >
        {lines.map((line, index) => (
          <Line key={index} {...line} wrap={wrap} />
        ))}
      </code>
    </pre>
  );
}

/** How many lines are there as a whole, for the browser's search and for selecting across them. */
const WHOLE_LINES = 3_000;
const LINE_PX = 18;

export interface CodeFileProps extends CodeProps {
  /** The line that is looked for, from 1: it comes into sight, marked. */
  line?: number | undefined;
  scrollerRef?: Ref<HTMLDivElement>;
}

/** A file in its pane: it scrolls by itself and can have any length. */
export function CodeFile({
  className,
  wrap = false,
  numbers = true,
  line: sought,
  scrollerRef,
  ...rest
}: CodeFileProps) {
  const lines = useLines({ ...rest, numbers });
  const list = useRef<VirtualListHandle>(null);
  const found = useRef<number>(undefined);
  useEffect(() => {
    // whoever comes back from another tab stays where they were
    if (sought !== undefined && found.current !== sought) list.current?.scrollTo(sought - 1, "center");
    found.current = sought;
  }, [sought]);
  return (
    <VirtualList
      listRef={list}
      scrollerRef={scrollerRef}
      isText
      items={lines}
      rowHeight={LINE_PX}
      wholeUpTo={WHOLE_LINES}
      className={cx("h-full overflow-x-auto py-2 font-mono text-sm", className)}
      listClassName={
        wrap ? "[overflow-wrap:anywhere] whitespace-pre-wrap" : "w-max min-w-full whitespace-pre"
      }
    >
      {(line, index) => <Line {...line} wrap={wrap} isSought={index + 1 === sought} />}
    </VirtualList>
  );
}

export interface CodeBlockProps extends CodeProps {
  /** What stands in place of the language's name: a file, for example. */
  title?: ReactNode;
  /** What stands before the button that copies. */
  actions?: ReactNode;
  /** What the button copies where only a part is shown. */
  wholeText?: string;
  /** What stands below the code: a button that shows the rest. */
  footer?: ReactNode;
}

/** Code with a frame, a title and a button that copies it. */
export function CodeBlock({ title, actions, wholeText, footer, className, ...rest }: CodeBlockProps) {
  const name = title ?? rest.language;
  const whole = wholeText ?? rest.text;
  return (
    <div
      className={cx(
        "group/code relative overflow-hidden rounded-card border border-line bg-sunken",
        className,
      )}
    >
      {name || actions ? (
        <CodeHeader title={name} actions={actions} text={whole} />
      ) : (
        // a row for the button alone would look as if something lacked
        <span className="absolute top-1 right-1 z-1 rounded-control bg-sunken opacity-0 group-focus-within/code:opacity-100 group-hover/code:opacity-100 [@media(hover:none)]:opacity-100">
          <CopyButton text={whole} />
        </span>
      )}
      <Code {...rest} />
      {footer}
    </div>
  );
}

/** What the code is, and a button that copies all of it. */
export const CodeHeader = ({ title, actions, text }: Pick<CodeBlockProps, "title" | "actions" | "text">) => (
  <div className="flex h-8 items-center gap-1 border-b border-line pr-1 pl-3 text-sm text-muted select-none">
    <div className="flex min-w-0 flex-1 items-center gap-2 truncate">{title}</div>
    {actions}
    <CopyButton text={text} />
  </div>
);

interface LineProps {
  tokens: readonly Token[];
  /** Number and sign. The stylesheet draws them, so that they aren't copied with the text. */
  lead: string;
  mark?: LineMark | undefined;
  wrap?: boolean;
  isSought?: boolean;
}

function useLines({ text, language, numbers = false, marks }: CodeProps): LineProps[] {
  const lines = useTokens(text.replace(/\r?\n$/, ""), language);
  return useMemo(() => {
    const numberOf = (index: number) => (numbers === true ? index + 1 : numbers && numbers[index]) || "";
    const last = numbers === true ? lines.length : Math.max(0, ...(numbers || []).map((own) => own ?? 0));
    const width = Math.max(String(last).length, 2);
    const hasSigns = marks?.some((mark) => mark === "added" || mark === "removed");
    return lines.map((tokens, index) => {
      const mark = marks?.[index];
      const number = numbers ? `${String(numberOf(index)).padStart(width)}  ` : "";
      const sign = hasSigns ? `${SIGNS[mark ?? "new"]} ` : "";
      return { tokens, lead: number + sign, mark };
    });
  }, [lines, numbers, marks]);
}

const SIGNS: Record<LineMark, string> = { added: "+", removed: "-", new: " " };

function Line({ tokens, lead, mark, wrap = false, isSought = false }: LineProps) {
  return (
    <span
      data-lead={lead}
      style={wrap && lead ? besideLead(lead.length) : undefined}
      className={cx(
        "block px-3 leading-[18px]",
        lead && "before:whitespace-pre before:text-faint before:select-none before:content-[attr(data-lead)]",
        mark && MARKS[mark],
        isSought && "bg-selected",
      )}
    >
      {tokens.map(({ text, className }, index) =>
        className ? (
          <span key={index} className={className}>
            {text}
          </span>
        ) : (
          text
        ),
      )}
      {tokens.length === 0 && <br />}
    </span>
  );
}

/** The style of a line beside its number, where it stays when it goes on below. */
const besideLead = (length: number) => ({
  paddingLeft: `calc(0.75rem + ${length}ch)`,
  textIndent: `-${length}ch`,
});

const MARKS: Record<LineMark, string> = {
  added: "bg-added",
  removed: "bg-removed",
  new: "shadow-[inset_2px_0_0_hsl(var(--success))]",
};
