import type { Link, Nodes, Parents, PhrasingContent, Root } from "mdast";
import type { VFile } from "vfile";

/** An address that stands bare in the text ends where it stops being one: "https://example.com，其他" goes on in Chinese. */
export function remarkLinks() {
  return (tree: Root, file: VFile): void => mendLinks(tree, String(file.value));
}

function mendLinks(parent: Parents, source: string): void {
  const mended = parent.children.flatMap((node: Nodes): Nodes[] => {
    if (node.type === "link") return mend(node, source);
    if ("children" in node) mendLinks(node, source);
    return [node];
  });
  parent.children = mended as typeof parent.children;
}

function mend(link: Link, source: string): PhrasingContent[] {
  const { start, end } = link.position ?? {};
  const written = source.slice(start?.offset, end?.offset);
  const address = /^[!-~]+/.exec(written)?.[0] ?? "";
  const isBare = start !== undefined && !/^[[<]/.test(written);
  if (!isBare || address.length === written.length || !link.url.endsWith(written.slice(address.length)))
    return [link];
  const url = link.url.slice(0, link.url.length - (written.length - address.length));
  return [
    { type: "link", url, children: [{ type: "text", value: address }] },
    { type: "text", value: written.slice(address.length) },
  ];
}
