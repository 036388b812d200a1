import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import type { AgentStep, PieceBack, Pieces } from "../../versions/agentSteps.ts";
import type { BlockChange } from "./applyBlocks.ts";
import { canonical, idOf } from "./body.ts";
import { readContent } from "./settle.ts";
import { writeBlocks } from "./writeBlocks.ts";

/** How documents go back: block by block. */
export const documentPieces = (backend: Backend): Pieces => ({
  read(id) {
    const { content = [] } = readContent(backend, id).json;
    const texts = content.map((block) => [idOf(block), pieceText(block)] as const);
    return new Map(texts.filter((entry): entry is [string, string] => entry[1] !== null));
  },
  async write(who, id, pieces) {
    await writeBlocks(backend, id, (now) => putBack(now, pieces), { who, origin: "version" });
  },
});

export const stepsOf = (changes: readonly BlockChange[]): AgentStep[] =>
  changes.map(({ id, before, after, behind }) => ({
    piece: id,
    before: pieceText(before),
    after: pieceText(after),
    behind,
  }));

/** Blocks that were deleted return behind those that they followed, or to the end where these have gone. */
export function putBack(now: DocumentNode, pieces: readonly PieceBack[]): DocumentNode {
  const blocks = new Map((now.content ?? []).map((block) => [idOf(block), block]));
  const going = pieces.filter(({ piece, from }) => pieceText(blocks.get(piece) ?? null) === from);
  const changed = new Map(
    going.map(({ piece, to }) => [piece, to === null ? null : (JSON.parse(to) as DocumentNode)]),
  );
  const returning = going.filter(({ piece, to }) => to !== null && !blocks.has(piece));
  const followers = Map.groupBy(returning, ({ behind }) => behind);

  const content: DocumentNode[] = [];
  const add = (id: string | null, block: DocumentNode | null | undefined) => {
    if (block) content.push(block);
    const next = followers.get(id) ?? [];
    followers.delete(id);
    for (const { piece } of next) add(piece, changed.get(piece));
  };
  add(null, null);
  for (const [id, block] of blocks) add(id, changed.has(id) ? changed.get(id) : block);
  for (const id of followers.keys()) add(id, null);
  return { ...now, content };
}

/** Editors keep an empty line at the end of a document, which is nobody's work. */
function pieceText(block: DocumentNode | null): string | null {
  const isEmptyLine = block?.type === "paragraph" && !block.content?.length;
  return block && !isEmptyLine ? canonical(block) : null;
}
