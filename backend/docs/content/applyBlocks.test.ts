/*
 * Runs applyBlocks against real Yjs documents and reads the result back as plain nodes. Each
 * test's write helper reads the body and applies the next blocks inside one transaction, so the
 * nodes and the elements they describe match. Element identity shows what stayed in place, and the
 * returned changes show what counts as edited.
 */
import { expect, it } from "vitest";
import { Doc, type XmlElement, type XmlText, applyUpdate, encodeStateAsUpdate } from "yjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { applyBlocks } from "./applyBlocks.ts";
import { bodyOf, idOf, readBody } from "./body.ts";
import { putBack, stepsOf } from "./takeBack.ts";

const block = (id: string, text: string, type = "paragraph"): DocumentNode => ({
  type,
  attrs: { blockId: id, ...(type === "heading" && { level: 1 }) },
  content: [{ type: "text", text }],
});

/** The same numbers in each run. */
function createDice(seed: number) {
  let state = seed;
  return (sides: number) => {
    // The product stays below 2^53, so it is exact. A seed of 0 would stay 0; seed 7 gives 337897,
    // and dice(12) then returns 1.
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
}

/** Some blocks moved, some gone, some new, some with other words or of another kind. */
function rewrite(blocks: readonly DocumentNode[], dice: (sides: number) => number, round: number) {
  const next = blocks.flatMap((one, index) => {
    const choice = dice(12);
    if (choice === 0) return [];
    if (choice === 1) return [one, block(`${round}-${index}`, "new")];
    if (choice === 2) return [block(idOf(one), `changed ${round}`, one.type)];
    // A block of another type can't keep its element, so this forces a new one under the old id.
    if (choice === 3) return [block(idOf(one), "turned", one.type === "heading" ? "paragraph" : "heading")];
    return [one];
  });
  // The target index is rolled before the inner splice takes up to two blocks out; splice clamps
  // it if the list has become shorter.
  if (dice(3) === 0 && next.length > 0)
    next.splice(dice(next.length), 0, ...next.splice(dice(next.length), 2));
  return next.length > 0 ? next : [block(`${round}`, "again")];
}

it("brings whole words, which somebody who writes beside them tears no more", () => {
  const [shared, window] = [new Doc(), new Doc()];
  const write = (text: string) =>
    shared.transact(() =>
      applyBlocks(shared, readBody(shared), { type: "doc", content: [block("a", text)] }),
    );
  write("old tree");
  applyUpdate(window, encodeStateAsUpdate(shared));
  write("old the tree");
  const words = (bodyOf(window).get(0) as XmlElement).get(0) as XmlText;
  // The window still holds "old tree" and replaces "tree" with "bush". Had the other side inserted
  // "he t" behind the first "t", the merge would read "old he tbush".
  words.insert(8, "bush");
  words.delete(4, 4);
  applyUpdate(shared, encodeStateAsUpdate(window));
  expect(readBody(shared).content![0]!.content![0]!.text).toBe("old the bush");
});

it("leaves the first of two blocks with the same id where it is", () => {
  const shared = new Doc();
  const write = (content: DocumentNode[]) =>
    shared.transact(() => applyBlocks(shared, readBody(shared), { type: "doc", content }));
  write([block("a", "one"), block("b", "two")]);
  const first = bodyOf(shared).get(0);
  // Set directly on the element, since applyBlocks expects unique ids in what it is given.
  (bodyOf(shared).get(1) as XmlElement).setAttribute("blockId", "a");
  const next = [block("a", "one"), block("c", "two")];
  write(next);
  expect(readBody(shared).content).toEqual(next);
  expect(bodyOf(shared).get(0)).toBe(first);
});

it("makes any text of any other, touches nothing that is equal, and can be taken back", () => {
  const dice = createDice(7);
  const shared = new Doc();
  let blocks = Array.from({ length: 12 }, (_, index) => block(`${index}`, `text ${index}`));
  const write = (content: DocumentNode[]) =>
    shared.transact(() => applyBlocks(shared, readBody(shared), { type: "doc", content }));
  write(blocks);

  for (let round = 0; round < 300; round++) {
    const before = readBody(shared);
    const next = rewrite(blocks, dice, round);
    const changes = write(next);
    expect(readBody(shared).content).toEqual(next);
    // Found by object identity: rewrite hands on the same object for blocks it leaves alone, even
    // moved ones, and a mere move must not be reported.
    const untouched = next.filter((one) => blocks.includes(one)).map(idOf);
    expect(changes.filter(({ id }) => untouched.includes(id))).toEqual([]);

    const back = stepsOf(changes).map(({ piece, before: to, after: from, behind = null }) => ({
      piece,
      from,
      to,
      behind,
    }));
    const restored = putBack(readBody(shared), back).content!;
    // Moves are not among the changes, so taking them back restores the blocks but not their
    // order.
    const inOrderOfIds = (list: DocumentNode[]) => list.toSorted((a, b) => (idOf(a) < idOf(b) ? -1 : 1));
    expect(inOrderOfIds(restored)).toEqual(inOrderOfIds(before.content!));
    blocks = next;
  }
  expect(bodyOf(shared).length).toBe(blocks.length);
});

it("leaves blocks in their places when one has moved", () => {
  const shared = new Doc();
  const blocks = ["a", "b", "c", "d", "e"].map((id) => block(id, id));
  const write = (content: DocumentNode[]) =>
    shared.transact(() => applyBlocks(shared, readBody(shared), { type: "doc", content }));
  write(blocks);
  const before = bodyOf(shared).toArray();
  write([...blocks.slice(1), blocks[0]!]);
  // The old blocks now have places 4, 0, 1, 2, 3; the longest rising part leaves out only "a",
  // which is written anew at the end.
  expect(bodyOf(shared).toArray().slice(0, 4)).toEqual(before.slice(1));
  expect(readBody(shared).content!.map(idOf).join("")).toBe("bcdea");
});
