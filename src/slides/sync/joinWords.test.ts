/*
 * Runs several Yjs documents in one process as windows on the same deck and checks what
 * `joinWords` makes of texts written apart. Edits stay in a window until `meet` exchanges them
 * with the server document, or until a test hands updates over itself. Joining happens while a
 * remote update is applied, so its result already stands in the document when the next statement
 * runs. Client ids are set by hand, as they decide which of two concurrent values Yjs keeps.
 */
import { expect, it } from "vitest";
import { applyUpdate, Doc, emptySnapshot, encodeStateAsUpdate, encodeStateVector, snapshot } from "yjs";
import { editSlideDocument, readPages } from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { chance } from "#protocol/slides/testing.ts";
import { joinWords } from "./joinWords.ts";

const text = (content: string) => ({ id: "text", type: "text", content });
const cell = (words: object) => ({ id: "table", type: "table", data: [[{ id: "cell", ...words }]] });

/** The server's document, and windows that hear of each other only through it. */
function openDeck(page: object) {
  const server = new Doc();
  editSlideDocument(server).addPage({ id: "p", ...page } as never, null);
  // `updates` and `known` play the part of the copy on this computer: `known` is what the server
  // had at the last meeting, so edits beyond it count as this person's own.
  const open = (clientID: number, copy = { updates: [] as Uint8Array[], known: emptySnapshot }) => {
    const document = new Doc();
    document.clientID = clientID;
    const lost: SlidePage[] = [];
    const updates = [...copy.updates];
    document.on("update", (update: Uint8Array) => updates.push(update));
    // Runs before `joinWords` listens, so old edits are not joined again on loading. The listener
    // above records them a second time, which does no harm, as Yjs ignores updates it already has.
    for (const update of copy.updates) applyUpdate(document, update);
    joinWords(
      document,
      () => copy,
      (pages) => lost.push(...pages),
    );
    let { known } = copy;
    return {
      document,
      lost,
      edit: editSlideDocument(document),
      meet() {
        const news = encodeStateAsUpdate(server, encodeStateVector(document));
        // The window takes the server's news first, so that a joined text is written before the
        // second exchange and reaches the server in the same meeting.
        applyUpdate(document, news);
        applyUpdate(server, encodeStateAsUpdate(document, encodeStateVector(server)));
        known = snapshot(document);
      },
      // The new window gets another client id, so only the copy shows that the unsent words of the
      // old one belong to the same person.
      reload: (id: number) => open(id, { updates, known }),
    };
  };
  return { server, open };
}

it("loses no word of three people who write in the same text without a connection, and doubles none", () => {
  const textOf = (document: Doc) => (readPages(document)[0]!.elements[0] as { content: string }).content;
  for (let seed = 1; seed <= 40; seed++) {
    const random = chance(seed);
    const { server, open } = openDeck({ elements: [text("<p>Plan one two</p>")] });
    const windows = [1, 2, 3].map(() => open(random.upTo(99_999)));
    for (const { meet } of windows) meet();
    let count = 0;
    for (let round = 0; round < 20; round++) {
      const at = random.upTo(2);
      const { document, edit, meet, reload } = windows[at]!;
      const content = textOf(document);
      // Inserts only before a space or the closing tag, so no word is split: in `<p>Plan one
      // two</p>` the places are 7, 11 and 15.
      const place = random.one([...content.matchAll(/ |<\/p>/g)]).index;
      const word = ` ${random.maybe(`<strong>w${count}</strong>`) ?? `w${count}`}`;
      const write = () => {
        edit.updateElement("p", "text", { content: content.slice(0, place) + word + content.slice(place) });
        count++;
      };
      random.one([write, write, meet, () => (windows[at] = reload(random.upTo(99_999)))])();
    }
    // One pass is not enough: the first window meets before the later ones have sent their words,
    // and texts joined on the way have to travel back, too.
    for (let again = 0; again < 3; again++) for (const { meet } of windows) meet();
    const texts = [server, ...windows.map(({ document }) => document)].map(textOf);
    expect(new Set(texts).size).toBe(1);
    const words = texts[0]!.replaceAll(/<[^>]*>/g, "").match(/\w+/g);
    // Comparing sorted lists finds lost and doubled words alike, whatever their order; the seed is
    // in there to show which run failed.
    expect([seed, words!.toSorted()]).toEqual([
      seed,
      ["Plan", "one", "two", ...Array.from({ length: count }, (_, at) => `w${at}`)].toSorted(),
    ]);
  }
});

it.each([
  [
    "a cell",
    cell({ text: "Pier" }),
    cell({ text: "Pier 3" }),
    cell({ text: "Old Pier" }),
    cell({ text: "Old Pier 3" }),
  ],
  [
    "a cell in which one has made a word bold",
    cell({ text: "Pier" }),
    cell({ text: "Pier 3", richText: "<p>Pier <strong>3</strong></p>" }),
    cell({ text: "Old Pier" }),
    cell({ text: "Old Pier 3", richText: "<p>Old Pier <strong>3</strong></p>" }),
  ],
])(
  "joins what two people have written in %s, whoever of them the document prefers",
  (_, common, one, other, both) => {
    // Yjs keeps the value of the higher client id, so swapping the ids makes the text of `away`
    // once the kept one and once the dropped one. `away` meets last and does the joining in both
    // cases.
    for (const ids of [
      [1, 2],
      [2, 1],
    ] as const) {
      const { server, open } = openDeck({ elements: [common] });
      const [here, away] = [open(ids[0]), open(ids[1])];
      for (const { meet } of [here, away]) meet();
      const { id, type: _type, ...fields } = one;
      here.edit.updateElement("p", id, fields as never);
      away.edit.updateElement("p", id, { data: other.data } as never);
      here.meet();
      away.meet();
      expect(readPages(server)[0]!.elements).toEqual([both]);
    }
  },
);

it("comes to rest where two windows hear of each other at the same moments", () => {
  const { open } = openDeck({ elements: [text("<p>Plan</p>")] });
  const windows = [open(1), open(2)];
  const underWay = windows.map(({ document, meet }) => {
    meet();
    const updates: Uint8Array[] = [];
    // Listens only after the meeting, and skips what was handed over as "other", so the list holds
    // just the window's own edits and its joined texts.
    document.on(
      "update",
      (update: Uint8Array, from: unknown) => void (from === "other" || updates.push(update)),
    );
    return updates;
  });
  for (const [at, { edit }] of windows.entries())
    edit.updateElement("p", "text", { content: `<p>Plan w${at}</p>` } as never);
  for (let round = 0; round < 5; round++) {
    // Both lists are emptied before either is delivered, so an answer waits for the next round and
    // the windows really write at the same time.
    const [here, there] = underWay.map((updates) => updates.splice(0));
    for (const update of here!) applyUpdate(windows[1]!.document, update, "other");
    for (const update of there!) applyUpdate(windows[0]!.document, update, "other");
  }
  expect(underWay).toEqual([[], []]);
  for (const { document } of windows)
    expect(readPages(document)).toMatchObject([{ elements: [{ content: "<p>Plan w0 w1</p>" }] }]);
});

it("lets the words of many who didn't know of each other rest, before their windows answer each other without end", () => {
  const { server, open } = openDeck({ elements: [text("<p>Plan</p>")] });
  const begin = encodeStateAsUpdate(server);
  const here = open(1);
  here.meet();
  here.edit.updateElement("p", "text", { content: "<p>Plan own</p>" } as never);
  let answers = 0;
  here.document.on("update", (_update: Uint8Array, from: unknown) => void (from === "other" || answers++));
  for (let id = 2; id < 52; id++) {
    const away = new Doc();
    away.clientID = id;
    applyUpdate(away, begin);
    editSlideDocument(away).updateElement("p", "text", { content: `<p>Plan w${id}</p>` } as never);
    applyUpdate(here.document, encodeStateAsUpdate(away), "other");
  }
  // Fifty texts arrive, but `joinWords` stops after 20 joins of one text within ten seconds. The
  // lower bound shows that it did join before that.
  expect(answers).toBeGreaterThan(5);
  expect(answers).toBeLessThan(30);
});

it("tells the person whose formula gave way to another one, and joins what both want to say", () => {
  const { open } = openDeck({ remark: "Greet", elements: [{ id: "sum", type: "latex", latex: "x" }] });
  const [here, away] = [open(1), open(2)];
  for (const { meet } of [here, away]) meet();
  for (const [{ edit }, latex, remark] of [
    [here, "y", "Greet them"],
    [away, "z", "Greet. Smile."],
  ] as const) {
    edit.updateElement("p", "sum", { latex } as never);
    edit.updatePageField("p", "remark", remark);
  }
  // `here` joins the remarks and learns that its formula was dropped; `away` needs the second
  // meeting to get the joined remark, and loses nothing, as "z" is its own.
  for (const { meet } of [away, here, away]) meet();
  for (const { document } of [here, away])
    expect(readPages(document)).toMatchObject([{ remark: "Greet them. Smile.", elements: [{ latex: "z" }] }]);
  expect([here.lost, away.lost]).toMatchObject([[{ elements: [{ latex: "y" }] }], []]);
});
