import type { ComponentProps, MouseEvent } from "react";
import ReactMarkdown, { type Components } from "react-markdown";
import rehypeSanitize from "rehype-sanitize";
import remarkGfm from "remark-gfm";
import { norvane } from "#src/bridge/host.ts";
import { cx } from "../className.ts";
import { CodeBlock } from "../code.tsx";
import type { MarkdownProps } from "../markdown.tsx";

/** Loads with the first text that is drawn; use it through markdown.tsx. */
export default function MarkdownView({
  text,
  onLink = openOutside,
  components,
  remarkPlugins = [],
  rehypePlugins = [],
}: MarkdownProps) {
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    const address = event.currentTarget.getAttribute("href");
    event.preventDefault();
    if (address) onLink(address);
  };
  return (
    <ReactMarkdown
      remarkPlugins={[remarkGfm, ...remarkPlugins]}
      // whatever comes after the cleaning is the caller's own
      rehypePlugins={[rehypeSanitize, ...rehypePlugins]}
      components={{
        ...LOOK,
        a: ({ node: _, ...rest }) => (
          <a
            {...rest}
            onClick={follow}
            className="underline decoration-mark underline-offset-2 hover:decoration-2"
          />
        ),
        ...components,
      }}
    >
      {text}
    </ReactMarkdown>
  );
}

function openOutside(address: string): void {
  // a place in the same text, or an address that only its owner could complete
  if (!URL.canParse(address)) return;
  const host = norvane();
  if (host?.openExternal) void host.openExternal(address);
  else window.open(address, "_blank", "noopener");
}

const LOOK: Components = {
  h1: titled("h1", "mt-3 text-xl font-semibold"),
  h2: titled("h2", "mt-3 text-lg font-semibold"),
  h3: titled("h3", "mt-2 font-semibold"),
  h4: titled("h4", "mt-2 font-semibold"),
  h5: titled("h5", "mt-2 font-semibold text-muted"),
  h6: titled("h6", "mt-2 font-semibold text-muted"),
  ul: ({ node: _, className, ...rest }) => (
    <ul {...rest} className={cx(LIST, className?.includes("task-list") ? "pl-0" : "list-disc")} />
  ),
  ol: ({ node: _, ...rest }) => <ol {...rest} className={cx(LIST, "list-decimal")} />,
  li: ({ node: _, className, ...rest }) => (
    <li {...rest} className={cx("space-y-2", className?.includes("task-list") && "list-none")} />
  ),
  input: ({ node: _, ...rest }) => (
    <input {...rest} className="mr-2 size-3.5 align-[-2px] accent-(--accent-fill)" />
  ),
  blockquote: ({ node: _, ...rest }) => (
    <blockquote {...rest} className="space-y-2 border-l-2 border-line-strong pl-3 text-muted" />
  ),
  hr: () => <hr className="border-line" />,
  img: ({ node: _, alt = "", ...rest }) => (
    <img {...rest} alt={alt} loading="lazy" className="max-w-full rounded-card" />
  ),
  table: ({ node: _, ...rest }) => (
    <div className="overflow-x-auto">
      <table {...rest} className="border-collapse" />
    </div>
  ),
  th: ({ node: _, ...rest }) => <th {...rest} className={cx(CELL, "font-semibold")} />,
  td: ({ node: _, ...rest }) => <td {...rest} className={CELL} />,
  code: ({ node: _, ...rest }) => (
    <code {...rest} className="rounded-[4px] bg-hover px-1 py-px font-mono text-sm" />
  ),
  pre: ({ node }) => {
    const code = node?.children[0];
    if (code?.type !== "element") return null;
    const text = code.children.map((child) => ("value" in child ? child.value : "")).join("");
    const language = /language-(\S+)/.exec(String(code.properties.className))?.[1];
    return <CodeBlock text={text} language={language} />;
  },
};

const LIST = "space-y-1 pl-4.5 marker:text-faint";
const CELL = "border-b border-line py-1 pr-3 text-left align-top";

function titled(Tag: "h1" | "h2" | "h3" | "h4" | "h5" | "h6", className: string) {
  return ({ node: _, ...rest }: ComponentProps<"h1"> & { node?: unknown }) => (
    <Tag {...rest} className={cx(className, "text-balance first:mt-0")} />
  );
}
