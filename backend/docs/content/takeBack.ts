import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { isRecord } from "#protocol/values.ts";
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
  without(before, after, now) {
    const block = partsWithout(JSON.parse(before), JSON.parse(after), JSON.parse(now));
    return block === MET ? undefined : canonical(block as DocumentNode);
  },
});

/** Two have changed the same part. */
const MET = Symbol("met");
const GONE = Symbol("gone");

/**
 * What `now` is without the change from `before` to `after`, part by part: of a list of clauses, an agent's clause goes
 * back while a colleague's stays.
 */
function partsWithout(before: unknown, after: unknown, now: unknown): unknown {
  if (isSame(now, after)) return before;
  if (isSame(before, after) || isSame(now, before)) return now;
  if (Array.isArray(before) && Array.isArray(after) && Array.isArray(now)) {
    if (now.length !== after.length) return MET;
    // what is equal at their ends stays as it is
    let last = 0;
    const most = Math.min(before.length, after.length);
    while (last < most && isSame(before.at(-1 - last), after.at(-1 - last))) last++;
    const [from, to] = [after.length - last, before.length - last];
    const parts = now.slice(0, from).map((part, index) => {
      if (index < to) return partsWithout(before[index], after[index], part);
      return isSame(part, after[index]) ? GONE : MET;
    });
    if (parts.includes(MET)) return MET;
    return [...parts.filter((part) => part !== GONE), ...before.slice(from, to), ...now.slice(from)];
  }
  if (!isRecord(before) || !isRecord(after) || !isRecord(now)) return MET;
  const names = [...new Set([before, after, now].flatMap(Object.keys))];
  const entries = names.map((name) => [name, partsWithout(before[name], after[name], now[name])] as const);
  if (entries.some(([, part]) => part === MET)) return MET;
  return Object.fromEntries(entries.filter(([, part]) => part !== undefined));
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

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
