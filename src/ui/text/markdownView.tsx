import { Check } from "lucide-react";
import { type ComponentProps, type MouseEvent, use, useEffect, useRef } from "react";
import ReactMarkdown, { type Components, defaultUrlTransform } from "react-markdown";
import rehypeSanitize, { defaultSchema } from "rehype-sanitize";
import { cx } from "../className.ts";
import { CodeBlock } from "../code.tsx";
import { useKitTexts } from "../kitTexts.ts";
import type { MarkdownProps } from "../markdown.tsx";
import { remarkEastAsianEmphasis } from "./eastAsianEmphasis.ts";
import { GFM } from "./gfm.ts";
import { remarkHtml, remarkStrayTags } from "./html.ts";
import { AroundLink, LinkContext, openOutside } from "../linkContext.ts";
import { Picture, WithinLink } from "../picture.tsx";
import { followWithinText } from "./withinText.ts";

/** Loads with the first text that is drawn; use it through markdown.tsx. */
export default function MarkdownView({
  text,
  onLink = openOutside,
  components,
  remarkPlugins = [],
  htmlParser,
  rehypePlugins = [],
  part,
}: MarkdownProps) {
  const t = useKitTexts();
  return (
    <LinkContext value={onLink}>
      <ReactMarkdown
        remarkPlugins={[
          GFM,
          remarkEastAsianEmphasis,
          htmlParser ? remarkStrayTags : remarkHtml,
          ...remarkPlugins,
        ]}
        remarkRehypeOptions={{
          // the cleaning sets its own prefix
          clobberPrefix: "",
          footnoteLabel: t("markdown.notes"),
          footnoteBackLabel: t("markdown.backToText"),
        }}
        // whatever comes after the cleaning is the caller's own
        rehypePlugins={[...(htmlParser ? [htmlParser] : []), [rehypeSanitize, SCHEMA], ...rehypePlugins]}
        urlTransform={onLink === openOutside ? safePicture : safeAddress}
        components={{ ...LOOK, ...components }}
      >
        {text}
      </ReactMarkdown>
      {part && <ShownPart key={part.key} name={part.name} />}
    </LinkContext>
  );
}

function ShownPart({ name }: { name: string }) {
  const mark = useRef<HTMLSpanElement>(null);
  useEffect(() => followWithinText(mark.current!, name), [name]);
  return <span ref={mark} hidden />;
}

/** Which addresses may stand in a text, `urlTransform` says alone: the cleaning takes "notes.md:12" for a scheme. */
const SCHEMA = { ...defaultSchema, protocols: { ...defaultSchema.protocols, href: null, src: null } };

/** Some pictures stand in the text itself. */
function safePicture(address: string, attribute: string): string {
  return attribute === "src" && /^data:image\//i.test(address) ? address : defaultUrlTransform(address);
}

/** Callers who follow links themselves also get those to resources, files and people. None of them runs code. */
function safeAddress(address: string, attribute: string): string {
  const isOwn =
    /^(norvane(-[a-z]+)?|file):\/\/|^mention:|^([a-z]:([\\/]|%5c)|[\w.-]+\.\w+:\d|localhost:\d)/i.test(
      address,
    ) ||
    // "Makefile:12"
    /^[A-Z]\w*:\d+(-\d+)?$/.test(address);
  return attribute === "href" && isOwn ? address : safePicture(address, attribute);
}

function FollowedLink({ children, ...props }: ComponentProps<"a"> & { node?: unknown }) {
  const onLink = use(LinkContext);
  const around = use(AroundLink);
  const { href, ...rest } = attributesOf(props);
  // its address was none that may be opened
  if (!href) return children;
  // it leads nowhere, and says who was meant
  if (href.startsWith("mention:"))
    return (
      <span data-mention-href={href} className="rounded-[4px] bg-selected px-1 py-px">
        {children}
      </span>
    );
  const follow = (event: MouseEvent) => {
    event.preventDefault();
    if (href.startsWith("#")) followWithinText(event.currentTarget, href.slice(1));
    else if (event.ctrlKey || event.metaKey) onLink(href, true);
    else onLink(href);
  };
  return around(
    <a
      {...rest}
      href={href}
      onClick={follow}
      // the wheel's button would open a bare window
      onAuxClick={(event) => event.button === 1 && follow(event)}
      className="underline decoration-mark underline-offset-2 hover:decoration-2"
    >
      <WithinLink value={true}>{children}</WithinLink>
    </a>,
    href,
  );
}

const LOOK: Components = {
  a: FollowedLink,
  h1: titled("h1", "mt-3 text-xl font-semibold"),
  h2: titled("h2", "mt-3 text-lg font-semibold"),
  h3: titled("h3", "mt-2 font-semibold"),
  h4: titled("h4", "mt-2 font-semibold"),
  h5: titled("h5", "mt-2 font-semibold text-muted"),
  h6: titled("h6", "mt-2 font-semibold text-muted"),
  ul: ({ className, ...props }) => (
    <ul
      {...attributesOf(props)}
      dir="auto"
      className={cx(LIST, className?.includes("task-list") ? "ps-0 [li_&]:ps-5" : "list-disc")}
    />
  ),
  ol: (props) => <ol {...attributesOf(props)} dir="auto" className={cx(LIST, "list-decimal")} />,
  li: ({ className, ...props }) => (
    <li
      {...attributesOf(props)}
      // signs, formulas and pictures in a line keep their height there
      className={cx(
        "[&>:where(p,ul,ol,div,blockquote):not(:last-child)]:mb-2",
        className?.includes("task-list") && "list-none",
      )}
    />
  ),
  input: TaskSign,
  p: (props) => <p {...attributesOf(props)} className="[unicode-bidi:plaintext]" />,
  blockquote: (props) => (
    <blockquote
      {...attributesOf(props)}
      dir="auto"
      className="space-y-2 border-s-2 border-line-strong ps-3 text-muted"
    />
  ),
  hr: () => <hr className="border-line" />,
  img: Picture,
  table: (props) => (
    // a column is at least as wide as its longest word
    <div className="overflow-x-auto [overflow-wrap:normal]">
      <table {...attributesOf(props)} className="border-collapse" />
    </div>
  ),
  th: (props) => <th {...attributesOf(props)} className={cx(CELL, "font-semibold")} />,
  td: (props) => <td {...attributesOf(props)} className={CELL} />,
  code: (props) => (
    <code {...attributesOf(props)} className="rounded-[4px] bg-hover px-1 py-px font-mono text-sm" />
  ),
  kbd: (props) => (
    <kbd
      {...attributesOf(props)}
      className="rounded-[4px] border border-line-strong bg-sunken px-1 font-mono text-sm"
    />
  ),
  pre: ({ node }) => {
    const code = node?.children[0];
    if (code?.type !== "element") return null;
    const text = code.children.map((child) => ("value" in child ? child.value : "")).join("");
    const language = /language-(\S+)/.exec(String(code.properties.className))?.[1];
    return <CodeBlock text={text} language={language} />;
  },
};

const LIST = "space-y-1 ps-4.5 marker:text-faint";
const CELL =
  "border-b border-line py-1 pe-3 text-start align-top tabular-nums [unicode-bidi:plaintext] last:pe-0";

/** A task that is done or open: nobody can tick it here. */
function TaskSign({ checked }: ComponentProps<"input">) {
  const t = useKitTexts();
  return (
    <span
      role="img"
      aria-label={t(checked ? "markdown.taskDone" : "markdown.taskOpen")}
      className={cx(
        "relative inline-flex size-3.5 items-center justify-center rounded-[4px] border align-[-2px]",
        checked ? "border-transparent bg-primary text-on-primary" : "border-faint",
      )}
    >
      {/* out of the line, in which both signs stand alike */}
      {checked && <Check size={11} strokeWidth={3} aria-hidden className="absolute" />}
    </span>
  );
}

function titled(Tag: "h1" | "h2" | "h3" | "h4" | "h5" | "h6", className: string) {
  return (props: ComponentProps<"h1"> & { node?: unknown }) => (
    <Tag
      {...attributesOf(props)}
      className={cx(className, "text-balance [unicode-bidi:plaintext] first:mt-0")}
    />
  );
}

/** The parsed node comes along with the attributes, and is none. */
function attributesOf<Props extends { node?: unknown }>(props: Props): Omit<Props, "node"> {
  const attributes = { ...props };
  delete attributes.node;
  return attributes;
}
