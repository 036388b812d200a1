import { TextSelection } from "@tiptap/pm/state";
import { expect, test, vi } from "vitest";
import { Doc, applyUpdate, encodeStateAsUpdate, encodeStateVector } from "yjs";
import { deletesUnseen } from "../../../backend/collab/unseen.ts";
import { applyBlocks } from "../../../backend/docs/content/applyBlocks.ts";
import { readBody } from "../../../backend/docs/content/body.ts";
import { fitText } from "../../../backend/docs/content/fit.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { openText } from "./text.ts";

const draws = vi.hoisted(() => {
  const drawFrom = (seed: number) => {
    let state = seed;
    return (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
  };
  let number = drawFrom(1);
  // the library numbers its documents by this, and takes hold of it when it loads
  crypto.getRandomValues = (numbers) => {
    const all = numbers as unknown as Uint8Array;
    for (let at = 0; at < all.length; at++) all[at] = number(2 ** (8 * all.BYTES_PER_ELEMENT));
    return numbers;
  };
  /** Other code that draws numbers changes none of the steps, and which test ran before none of the documents' numbers. */
  const begin = (seed: number) => {
    number = drawFrom(1);
    return drawFrom(seed);
  };
  return { begin };
});

const line = (text: string): DocumentNode => ({ type: "paragraph", content: [{ type: "text", text }] });

/** Two people at a server, which sends on what each writes a little later. */
function openAtServer(random: (below: number) => number) {
  const server = new Doc();
  /** Versions that the server keeps, and drafts of the windows. */
  const kept: string[] = [];
  const people = ["ann", "ben"].map((name) => {
    const shared = new Doc();
    const [coming, going] = [new Array<Uint8Array>(), new Array<Uint8Array>()];
    shared.on("update", (update: Uint8Array, origin: unknown) => origin !== "wire" && going.push(update));
    const element = document.createElement("div");
    const { editor } = openText({ element, shared, onLost: (lost) => void kept.push(lost) });
    return { name, shared, coming, going, editor, isAway: false };
  });
  type Person = (typeof people)[number];
  server.on("update", (update: Uint8Array, origin: unknown) => {
    for (const person of people) if (person !== origin) person.coming.push(update);
  });

  function bring(update: Uint8Array, person: Person) {
    if (deletesUnseen(server, update)) kept.push(JSON.stringify(readBody(server)));
    applyUpdate(server, update, person);
  }
  function carry(person: Person) {
    const { shared, coming, going } = person;
    for (const update of going.splice(0, 1 + random(3))) bring(update, person);
    for (const update of coming.splice(0, 1 + random(3))) applyUpdate(shared, update, "wire");
  }
  function comeBack(person: Person) {
    const { shared, coming, going } = person;
    [person.isAway, coming.length, going.length] = [false, 0, 0];
    const news = encodeStateAsUpdate(server, encodeStateVector(shared));
    bring(encodeStateAsUpdate(shared, encodeStateVector(server)), person);
    applyUpdate(shared, news, "wire");
  }
  const settle = () => {
    for (let round = 0; round < 200; round++) {
      for (const person of people) carry(person);
      vi.advanceTimersByTime(10);
    }
  };
  return { server, kept, people, carry, comeBack, settle };
}

test.each([1, 2, 3])(
  "of two people and an agent, who change lines at once and partly offline, each word stays (%i)",
  (seed) => {
    vi.useFakeTimers();
    const random = draws.begin(seed);
    const words: string[] = [];
    const { server, kept, people, carry, comeBack, settle } = openAtServer(random);

    const newWord = (name: string) => words[words.push(`${name}${words.length}`) - 1]!;
    function edit({ name, editor }: (typeof people)[number]) {
      const places: number[] = [];
      editor.state.doc.descendants((node, at) => {
        for (const { index } of node.isTextblock ? ` ${node.textContent}`.matchAll(/ /g) : [])
          places.push(at + 1 + index);
      });
      const place = places[random(places.length)]!;
      const at = editor.chain().setTextSelection(place);
      const steps = [
        () => at.setHeading({ level: 2 }),
        () => at.toggleBulletList(),
        () => at.splitBlock(),
        () => at.joinBackward(),
      ];
      (steps[random(12)]?.() ?? at.insertContent(`${newWord(name)} `)).run();
    }
    function letAgentWrite() {
      const now = readBody(server);
      const at = random(now.content!.length);
      const { content = [], ...block } = now.content![at]!;
      const written = line(`${newWord("agent")} `);
      const isLine = block.type !== "bulletList";
      const blocks = isLine
        ? now.content!.with(at, { ...block, content: [...written.content!, ...content] })
        : now.content!.toSpliced(at, 0, written);
      server.transact(
        () => applyBlocks(server, now, fitText(now, { type: "doc", content: blocks })),
        "agent",
      );
    }

    people[0]!.editor.commands.setContent({ type: "doc", content: ["one two", "three", "four"].map(line) });
    settle();
    for (let step = 0; step < 100; step++) {
      const person = people[random(2)]!;
      edit(person);
      if (random(30) === 0) letAgentWrite();
      vi.advanceTimersByTime(random(40));
      if (random(40) === 0) {
        if (person.isAway) comeBack(person);
        else person.isAway = true;
      }
      for (const one of people) if (!one.isAway) carry(one);
    }
    for (const person of people) if (person.isAway) comeBack(person);
    settle();
    vi.useRealTimers();
    const [here, there] = people.map(({ editor }) => editor.getText());
    expect(here).toBe(there);
    const everywhere = [here, ...kept].join("\n");
    expect(words.filter((word) => !new RegExp(`${word}\\b`).test(everywhere))).toEqual([]);
  },
);

test.each([66, 88, 146, 3012, 10094])(
  "whatever two people do, take back and put together, they and the server end with the same text (%i)",
  (seed) => {
    vi.useFakeTimers();
    const random = draws.begin(seed);
    const { server, people, carry, settle } = openAtServer(random);
    people[0]!.editor.commands.setContent({
      type: "doc",
      content: ["one two three", "four", "five six"].map(line),
    });
    settle();
    for (let step = 0; step < 600; step++) {
      const { editor } = people[step % 2]!;
      const { commands, view, state } = editor;
      const textAt = (place: number) =>
        TextSelection.near(state.doc.resolve(Math.min(place, state.doc.content.size))).from;
      const from = textAt(random(state.doc.content.size));
      const to = Math.max(from, textAt(from + random(6)));
      const at = () => editor.chain().setTextSelection({ from, to });
      const compose = (event: string) => view.dom.dispatchEvent(new Event(event, { bubbles: true }));
      const steps = [
        () => commands.insertContentAt(from, "ab"),
        () => commands.insertContentAt(from, " "),
        () => commands.deleteRange({ from, to }),
        () => editor.chain().setTextSelection(from).splitBlock().run(),
        () => at().toggleBold().run(),
        () => at().toggleBulletList().run(),
        () => at().setHeading({ level: 2 }).run(),
        () => commands.undo(),
        () => commands.redo(),
        () => compose("compositionstart"),
        () => compose("compositionend"),
      ];
      steps[random(steps.length)]!();
      vi.advanceTimersByTime(random(50));
      for (const person of people) carry(person);
    }
    for (const { editor } of people)
      editor.view.dom.dispatchEvent(new Event("compositionend", { bubbles: true }));
    settle();
    vi.useRealTimers();
    const [here, there] = people.map(({ editor }) => editor.getJSON());
    expect(here).toEqual(there);
    expect(people.map(({ shared }) => shared.getXmlFragment(SHARED_BODY).toString())).toEqual(
      Array(2).fill(server.getXmlFragment(SHARED_BODY).toString()),
    );
  },
);
