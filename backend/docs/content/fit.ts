import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { documentFailure } from "../failures.ts";
import { idOf, isSameNode } from "./body.ts";

const MAX_BYTES = 8 * 1024 * 1024;
const MAX_BLOCKS = 20_000;

/**
 * Makes of what somebody wants a text that editors can show, with an id for each block. What stands there already is
 * taken as it is, since looking through a long text takes a while. More than a window could open is refused.
 */
export function fitText(now: DocumentNode, { content = [] }: DocumentNode): DocumentNode {
  const standing = new Map((now.content ?? []).map((block) => [idOf(block), block]));
  const taken = new Set<string>();
  const fitted: DocumentNode[] = [];
  let others: DocumentNode[] = [];
  let bytes = 0;
  const fitOthers = () => {
    if (others.length === 0) return;
    bytes += weigh(others);
    if (bytes > MAX_BYTES) throw documentFailure("CONTENT_TOO_LARGE");
    for (const block of normalizeForEditor({ type: "doc", content: others }).content!) fitted.push(block);
    others = [];
  };

  if (content.length > MAX_BLOCKS) throw documentFailure("CONTENT_TOO_LARGE");
  for (const block of content) {
    // agents and files write strange things
    if (!block || typeof block !== "object") continue;
    const id = idOf(block);
    const old = taken.has(id) ? undefined : standing.get(id);
    if (old && isSameNode(old, block)) {
      fitOthers();
      fitted.push(old);
    } else others.push(taken.has(id) ? { ...block, attrs: { ...block.attrs, blockId: null } } : block);
    if (id) taken.add(id);
  }
  fitOthers();
  return fitted.length > 0 ? { type: "doc", content: fitted } : normalizeForEditor(null);
}

/** Blocks that lie thousands deep in each other can't even be written down. */
function weigh(blocks: DocumentNode[]): number {
  try {
    return Buffer.byteLength(JSON.stringify(blocks));
  } catch {
    return Infinity;
  }
}
