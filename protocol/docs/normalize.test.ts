/*
 * Feeds broken, outdated and oversized documents to the normalizer and checks the result against
 * the real schema, not against expected trees. The small builders below make the inputs. Most
 * inputs leave out the root's type, since only its content counts. Later tests take up one promise
 * each: ids, refused addresses and colours, and the two repair steps called on their own, where
 * untouched nodes must come back unchanged.
 */
import { expect, test } from "vitest";
import type { DocumentNode } from "./nodes.ts";
import { normalizeForEditor } from "./normalize.ts";
import { documentToPlaintext } from "./plaintext.ts";
import { normalizeMathNodes, repairDirectiveParagraphs } from "./repairs.ts";
import { documentSchema } from "./schema.ts";

const text = (words: string) => ({ type: "text", text: words });
const p = (words: string) => ({ type: "paragraph", content: [text(words)] });
/**
 * Wraps from the inside out in a loop, so that building 5,000 levels needs no recursion here.
 */
const nested = (depth: number): unknown => {
  let block: DocumentNode = p("deep");
  for (let level = 0; level < depth; level++)
    block = { type: "bulletList", content: [{ type: "listItem", content: [p("a"), block] }] };
  return { content: [block] };
};

// The third column holds the words that must survive, one line per block. Where it is empty, the
// result must be exactly one block.
test.each<[what: string, document: unknown, words: string]>([
  ["nothing", null, ""],
  ["an empty document", { type: "doc", content: [] }, ""],
  [
    "gaps",
    { content: [null, { type: "math", content: [null] }, { ...p("a"), content: [null, text("a")] }] },
    "a",
  ],
  [
    "unknown nodes",
    { content: [{ type: "callout", content: [p("a"), text("b"), { type: "poll" }] }] },
    "a\nb",
  ],
  [
    "words without a paragraph",
    { content: [text("a"), { type: "image", attrs: { fileId: "f" } }, p("b")] },
    "a\nb",
  ],
  [
    "blocks within words",
    { content: [{ type: "heading", attrs: { level: 99 }, content: [text("a"), p("b")] }] },
    "a\nb",
  ],
  ["an empty text", { content: [{ type: "paragraph", content: [text(""), text("a\0\ud83d")] }] }, "a\ufffd"],
  [
    "old marks",
    {
      content: [
        {
          type: "paragraph",
          content: [{ ...text("a"), marks: [{ type: "em" }, { type: "strong" }, { type: "glow" }, null] }],
        },
      ],
    },
    "a",
  ],
  [
    "a list of everything",
    {
      content: [
        {
          type: "taskList",
          content: [
            { type: "listItem", content: [{ type: "codeBlock", content: [text("a")] }] },
            p("b"),
            { type: "taskItem" },
          ],
        },
      ],
    },
    "a\nb",
  ],
  [
    "a table too wide",
    {
      content: [
        {
          type: "table",
          content: [
            {
              type: "tableRow",
              content: [{ type: "tableCell", attrs: { colspan: 1e9, rowspan: 1e9 } }, p("a")],
            },
            { type: "tableRow" },
            p("b"),
          ],
        },
      ],
    },
    "a\n\nb",
  ],
  ["lists 500 deep", nested(500), ""],
  ["lists 5,000 deep", nested(5_000), ""],
  ["an id that is no text", { content: [{ ...p("a"), attrs: { blockId: 7 } }] }, "a"],
])("the schema takes %s, and no words are lost", (_, document, words) => {
  const normalized = normalizeForEditor(document);
  // nodeFromJSON throws on a type that the schema lacks, and check() on content in the wrong
  // place, so this line needs no expect.
  documentSchema.nodeFromJSON(normalized).check();
  if (words) expect(documentToPlaintext(normalized).trim()).toBe(words);
  else expect(normalized.content!.length).toBe(1);
});

// Of the given ids "a", "a" and null, the first stays, while the repeated and the missing one are
// replaced.
test("each block at the top has an id of its own, and keeps it", () => {
  const block = (blockId: string | null, ...content: DocumentNode[]) => ({
    type: "blockquote",
    attrs: { blockId },
    content,
  });
  const quoted = { ...p("a"), attrs: { blockId: "b" } };
  const { content = [] } = normalizeForEditor({
    content: [block("a", quoted), block("a", p("b")), block(null, p("c"))],
  });
  const ids = content.map(({ attrs }) => attrs!.blockId);
  expect(ids[0]).toBe("a");
  expect(new Set(ids).size).toBe(3);
  expect(ids.every((id) => typeof id === "string")).toBe(true);
  // The inner paragraph came with "b", but a block below the top loses its id.
  expect(content[0]!.content![0]!.attrs?.blockId).toBeUndefined();
});

test("what runs code has no place in a document", () => {
  const { content } = normalizeForEditor({
    content: [
      {
        type: "paragraph",
        content: [
          { ...text("a"), marks: [{ type: "link", attrs: { href: " javascript:alert(1)" } }] },
          { type: "image", attrs: { src: "javascript:alert(1)" } },
          { ...text("b"), marks: [{ type: "highlight", attrs: { color: "red; position: fixed" } }] },
        ],
      },
    ],
  });
  // Searching the whole JSON finds a leftover in any attribute. The link's address starts with a
  // blank, so a plain prefix check would miss it.
  expect(JSON.stringify(content)).not.toMatch(/javascript|fixed/);
});

test("old formulas become those of today, and the rest stays the same object", () => {
  const plain = p("a");
  // The same object stands at the top and in a paragraph: only at the top does display: true make
  // it a block.
  const formula = { type: "mathematics", attrs: { latex: "x", display: true } };
  const { node, changed } = normalizeMathNodes({
    type: "doc",
    content: [
      plain,
      formula,
      { type: "paragraph", content: [formula, { type: "math", attrs: { latex: "y" } }] },
    ],
  });
  expect(changed).toBe(true);
  // toBe asks for the same object, not an equal copy, so callers can tell by identity what was
  // left alone.
  expect(node.content![0]).toBe(plain);
  expect(node.content![1]).toEqual({ type: "mathematicsBlock", attrs: { latex: "x" } });
  expect(node.content![2]!.content).toEqual([
    formula,
    { type: "mathematics", attrs: { latex: "y", display: false } },
  ]);
  expect(normalizeMathNodes(plain)).toEqual({ node: plain, changed: false });
});

test("embedded blocks that were stored as words come back, with their ids", () => {
  // Opening and closing line are two paragraphs here and become one block, which takes the id of
  // the opening one. In the next constant both lines stand in a single paragraph.
  const opening = { ...p(':::kivdata{tableId="t"}'), attrs: { blockId: "b" } };
  const whole = p(':::htmlblock{fileId="f"}\n:::');
  // Without quotes around the value this is no directive, so it stays as words, as does the lone
  // closing line after it.
  const broken = p(":::kivdata{tableId=t}");
  const { pmJson, repaired } = repairDirectiveParagraphs({
    type: "doc",
    content: [opening, p(" ::: "), whole, broken, p(":::")],
  });
  expect(repaired).toBe(true);
  expect(pmJson.content).toEqual([
    {
      type: "kivdataBlock",
      attrs: { tableId: "t", viewId: null, title: "未命名表格", maxHeight: 400, blockId: "b" },
    },
    { type: "htmlBlock", attrs: { fileId: "f", src: "", title: "未命名 HTML", height: 480 } },
    broken,
    p(":::"),
  ]);
});
