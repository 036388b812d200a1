import { type ComponentProps, memo, type ReactElement, use, useDeferredValue } from "react";
import { LinkHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { useFormulas } from "#src/ui/formulas.ts";
import { AroundLink } from "#src/ui/linkContext.ts";
import { Markdown, type MarkdownProps } from "#src/ui/markdown.tsx";
import { LONGEST_AT_ONCE, LONGEST_PARSED, LONGEST_PART, MOST_MARKS } from "../constants.ts";
import { AnswerPicture } from "./answerPicture.tsx";
import { ChatCodeBlock } from "./chatCodeBlock.tsx";
import { LinkTarget } from "./linkTarget.ts";
import { remarkAutoLinks } from "./links.ts";
import { remarkNotes } from "./noteLinks.ts";

export interface MarkdownPartProps {
  text: string;
  /** The names of the answer's notes, line by line. */
  notes?: string;
  /** Whether other parts stand above this one. */
  isBelow?: boolean;
}

/**
 * A part of an answer. It is parsed once, however long the answer still grows. What nobody could have written as
 * Markdown, or what its parser fails at, shows as it is.
 */
export const MarkdownPart = memo(function MarkdownPart({
  text,
  notes = "",
  isBelow = false,
}: MarkdownPartProps) {
  // a long table that is being written keeps the page free: it is drawn as often as there is time
  const later = useDeferredValue(text);
  const shown = text.length > LONGEST_AT_ONCE ? later : text;
  const plain = <p className="whitespace-pre-wrap">{shown}</p>;
  if (!isParseable(shown)) return plain;
  return (
    <ErrorBoundary fallback={plain} resetKeys={[shown]}>
      <Parsed text={shown} notes={shown.includes("[^") ? notes : ""} isBelow={isBelow} />
    </ErrorBoundary>
  );
});

/** Some texts take the parser minutes. No answer to a person looks like them. */
function isParseable(text: string): boolean {
  if (text.length > LONGEST_PART || /^(\s*>){20}/m.test(text)) return false;
  if (text.length < MOST_MARKS) return true;
  // a new item and the next cell have nothing to do with the marks before them
  return text.split(/\n\s*(?=[-*+#>]\s|\d+[.)]\s|\n)|\|/).every(isReadable);
}

const isReadable = (words: string) =>
  words.length <= LONGEST_PARSED && (words.match(/[*_[\]]/g)?.length ?? 0) < MOST_MARKS;

/** A heading stands first in its own part, and yet has something above it. */
const ROOM_ABOVE = "[&>:is(h1,h2)]:mt-3! [&>:is(h3,h4,h5,h6)]:mt-2!";

const Parsed = memo(function Parsed({ text, notes = "", isBelow = false }: MarkdownPartProps) {
  const open = use(LinkTarget);
  const formulas = useFormulas(text, "answer");
  const own: Plugins = [...(formulas.remarkPlugins ?? []), remarkAutoLinks, [remarkNotes, { names: notes }]];
  return (
    <AroundLink value={withLook}>
      <Markdown
        {...formulas}
        className={isBelow ? ROOM_ABOVE : ""}
        onLink={open}
        components={chatMarkdownComponents}
        remarkPlugins={own}
      />
    </AroundLink>
  );
});

const withLook = (link: ReactElement, address: string) => (
  <LinkHoverCard address={address}>{link}</LinkHoverCard>
);

type Plugins = NonNullable<MarkdownProps["remarkPlugins"]>;

const chatMarkdownComponents: MarkdownProps["components"] = {
  img: AnswerPicture,
  pre: ({ node }) => {
    const code = node?.children[0];
    if (code?.type !== "element") return null;
    const text = code.children.map((child) => ("value" in child ? child.value : "")).join("");
    const language = /language-(\S+)/.exec(String(code.properties.className))?.[1] ?? "";
    return <ChatCodeBlock text={text.replace(/\n$/, "")} language={language} />;
  },
  table: ({ children }: ComponentProps<"table">) => (
    // a column is at least as wide as its longest word
    <div className="overflow-x-auto [overflow-wrap:normal]">
      <table className="min-w-full border-collapse [&_[style*=right]]:whitespace-nowrap">{children}</table>
    </div>
  ),
};
