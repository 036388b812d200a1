import type { Link, Nodes, Parents, PhrasingContent, Root, Text } from "mdast";
import type { VFile } from "vfile";
import { webAddressAt } from "#protocol/webAddress.ts";

/** An address that stands bare in the text ends where it stops being one: "https://example.com，其他" goes on in Chinese. */
export function remarkAutoLinks() {
  return (tree: Root, file: VFile): void => mendLinks(tree, String(file.value));
}

function mendLinks(parent: Parents, source: string): void {
  const mended = parent.children.flatMap((node: Nodes): Nodes[] => {
    if (node.type === "link") return mend(node, source);
    if (node.type === "text" && RESOURCE_LINK.test(node.value)) return withResourceLinks(node);
    if ("children" in node) mendLinks(node, source);
    return [node];
  });
  parent.children = mended as typeof parent.children;
}

/** Finds links to something that lies in Norvane. The sign that ends a sentence is no part of one. */
const RESOURCE_LINK = /(norvane:\/\/resource\/[\w%.~/?&=+-]*[\w%~/=-])/;

/** The parser knows web addresses alone. */
const withResourceLinks = ({ value }: Text): PhrasingContent[] =>
  value.split(RESOURCE_LINK).map((part, place) => {
    if (place % 2 === 0) return { type: "text", value: part };
    const title = URL.parse(part)?.searchParams.get("title") || part;
    return { type: "link", url: part, children: [{ type: "text", value: title }] };
  });

function mend(link: Link, source: string): PhrasingContent[] {
  const { start, end } = link.position ?? {};
  const [first] = link.children;
  // those that were found last, right behind a Chinese sign, don't know their place
  const written = start ? source.slice(start.offset, end?.offset) : first?.type === "text" ? first.value : "";
  const address = /^[!-~]+/.exec(written)?.[0] ?? "";
  const isBare = address !== "" && !/^[[<]/.test(written);
  const rest = written.slice(address.length);
  if (!isBare || !rest || !link.url.endsWith(rest)) return [link];
  const url = link.url.slice(0, link.url.length - rest.length);
  return [{ type: "link", url, children: [{ type: "text", value: address }] }, ...splitAutoLinkText(rest)];
}

/** Splits addresses that follow each other without a blank: the first one has taken all others along. */
function splitAutoLinkText(words: string): PhrasingContent[] {
  const parts: PhrasingContent[] = [];
  let from = 0;
  for (const { index } of words.matchAll(/https?:\/\//g)) {
    const url = index < from ? "" : webAddressAt(words, index);
    if (!url) continue;
    parts.push({ type: "text", value: words.slice(from, index) });
    parts.push({ type: "link", url, children: [{ type: "text", value: url }] });
    from = index + url.length;
  }
  return from < words.length ? [...parts, { type: "text", value: words.slice(from) }] : parts;
}
