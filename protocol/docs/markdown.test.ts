/*
 * Checks the Markdown reader and writer, apart and against each other. Small helpers build
 * documents as plain objects, which are written and compared with exact text, or compared with
 * what the reader makes of a text. Random paragraphs then go to Markdown and back, and very long
 * or unfinished texts are read within a limit of processor time. The option "whole" stands for
 * output to readers outside, which uses HTML in places where plain signs would be misread.
 */
import { describe, expect, test } from "vitest";
import { markdownToDocument, parseHtmlTable, parseMarkdownList } from "./fromMarkdown.ts";
import type { DocumentMark, DocumentNode } from "./nodes.ts";
import { plaintextFromMarkdown } from "./plaintext.ts";
import { documentSchema } from "./schema.ts";
import { documentToMarkdown } from "./toMarkdown.ts";

const doc = (...content: DocumentNode[]): DocumentNode => ({ type: "doc", content });
/**
 * Words among the children become text nodes. The content is there even without children, so an
 * empty paragraph from the reader is expected as a bare { type: "paragraph" } instead.
 */
const node = (type: string, attrs?: object, ...content: (DocumentNode | string)[]): DocumentNode => ({
  type,
  ...(attrs && { attrs: { ...attrs } }),
  content: content.map((child) => (typeof child === "string" ? text(child) : child)),
});
/**
 * Gives marks by their type alone; a link needs an address and comes from linked().
 */
const text = (words: string, ...marks: string[]): DocumentNode => ({
  type: "text",
  text: words,
  ...(marks.length > 0 && { marks: marks.map((type) => ({ type })) }),
});
const p = (...content: (DocumentNode | string)[]) => node("paragraph", undefined, ...content);
const item = (...content: DocumentNode[]) => node("listItem", undefined, ...content);

// Values out of range are brought back into it: level 9 is written as 6 and level 0 as 1, a height
// of 480.7 as 480 and one of -3 as the usual 480. A fence gets one sign more than the run in its
// code, six around five. Short rows are filled up with empty cells, and a table with joined cells
// becomes HTML, where Markdown's signs in the words are written as entities.
test.each<[what: string, block: DocumentNode, markdown: string]>([
  ["a level beyond 6", node("heading", { level: 9 }, "A"), "###### A"],
  ["a level below 1", node("heading", { level: 0 }, "A"), "# A"],
  ["a list that begins at 3", node("orderedList", { start: 3 }, item(p("a")), item()), "3. a\n4. "],
  [
    "tasks",
    node("taskList", undefined, node("taskItem", { checked: true }, p("a")), node("taskItem", {}, p("b"))),
    "- [x] a\n- [ ] b",
  ],
  [
    "lists within lists",
    node(
      "bulletList",
      undefined,
      item(
        p("a"),
        node("bulletList", undefined, item(p("b"), node("bulletList", undefined, item(p("c"))))),
        p("d"),
      ),
    ),
    "- a\n    - b\n          - c\n  d",
  ],
  [
    "a table in a list, and words with its sign below it",
    node(
      "bulletList",
      undefined,
      item(
        p("a"),
        node("table", undefined, node("tableRow", undefined, node("tableHeader", undefined, p("b")))),
        p("c | d"),
        p("| e"),
      ),
    ),
    "- a\n  | b |\n  | --- |\n  c | d\n\n  \\| e",
  ],
  ["code with a fence in it", node("codeBlock", { language: "md" }, "`````"), "``````md\n`````\n``````"],
  ["a quote", node("blockquote", undefined, p("a"), p("b")), "> a\n>\n> b"],
  [
    "rows of different length",
    node(
      "table",
      undefined,
      node("tableRow", undefined, node("tableCell", {}, p("a|b"))),
      node("tableRow", undefined, node("tableCell", {}, p("c")), node("tableCell", {}, p("d"), p("e"))),
    ),
    "| a\\|b |  |\n| --- | --- |\n| c | d e |",
  ],
  [
    "joined cells",
    node(
      "table",
      undefined,
      node("tableRow", undefined, node("tableHeader", { colspan: 2 }, p("a*<", text("b", "bold")))),
    ),
    '<table>\n<tr>\n<th colspan="2">a&#42;&lt;<strong>b</strong></th>\n</tr>\n</table>',
  ],
  [
    "a stored picture",
    p(node("image", { src: "", fileId: "f1", title: 'a "b"' })),
    '![](norvane-file://asset/f1 "a \\"b\\"")',
  ],
  ["a picture of nothing", p("a", node("image", { src: " " })), "a"],
  ["formulas", p("a ", node("mathematics", { latex: "x$y" })), "a $x\\$y$"],
  ["a formula by itself", node("mathematicsBlock", { latex: "x$y" }), "$$\nx$y\n$$"],
  [
    "a table",
    node("kivdataBlock", { tableId: "t", maxHeight: 400, title: 'a\n"b"' }),
    ':::kivdata{tableId="t" title="a \\"b\\""}\n:::',
  ],
  [
    "a higher table",
    node("kivdataBlock", { tableId: "t", maxHeight: 600 }),
    ':::kivdata{tableId="t" maxHeight="600" title="未命名表格"}\n:::',
  ],
  ["no table", node("kivdataBlock", { tableId: "" }), ""],
  [
    "an HTML block",
    node("htmlBlock", { fileId: "f", height: 480.7 }),
    ':::htmlblock{fileId="f" src="" title="未命名 HTML" height="480"}\n:::',
  ],
  [
    "an HTML block without height",
    node("htmlBlock", { fileId: "f", height: -3 }),
    ':::htmlblock{fileId="f" src="" title="未命名 HTML" height="480"}\n:::',
  ],
  [
    "marks side by side",
    p(text("a ", "strong"), text("b", "strong", "em"), text("c", "underline")),
    "**a** ***b***c",
  ],
  [
    "a link that runs code",
    p({ type: "text", text: "a", marks: [{ type: "link", attrs: { href: "java\nscript:x" } }] }),
    "a",
  ],
  [
    "signs that mean nothing here",
    p("2 * 3, snake_case, $5 and $6, a [b], C#, x < y & z!"),
    "2 * 3, snake_case, $5 and $6, a [b], C#, x < y & z!",
  ],
])("%s is written as Markdown", (_, block, markdown) => {
  // Without options an underline is left out, so "c" comes out bare. The types "strong" and "em"
  // are written like bold and italic.
  expect(documentToMarkdown(doc(block))).toBe(markdown);
});

test("words in joined cells stay together for them, whatever colours they have", () => {
  // The two words differ only by the underline, which isn't in the expected output, so one pair of
  // tags has to hold both.
  const cell = node("tableCell", { colspan: 2 }, p(text("a", "bold"), text("b", "bold", "underline")));
  const table = node("table", undefined, node("tableRow", undefined, cell));
  expect(documentToMarkdown(doc(table), { whole: true })).toContain("<strong>ab</strong>");
});

// By the common rules "**" can't close after punctuation if a letter follows, so "注意：" gets tags
// before "水位" but signs before a blank. In the last case the signs of both words would run
// together.
test.each([
  [[text("注意：", "bold"), "水位"], "<strong>注意：</strong>水位"],
  [[text("注意：", "bold"), " 水位"], "**注意：** 水位"],
  [["水", text("位", "bold", "italic"), text("（高）", "strike"), "了"], "水***位***<del>（高）</del>了"],
  [[text("a", "bold"), text("b", "italic")], "**a**<em>b</em>"],
])("readers outside see marks where a sign meets a letter: %#", (words, markdown) => {
  const document = doc(p(...words));
  expect(documentToMarkdown(document, { whole: true })).toBe(markdown);
  // The reader has to understand both ways of writing, so each expectation is read back into the
  // document it came from.
  expect(markdownToDocument(markdown)).toEqual(document);
});

test("readers outside get lists, cells and pictures that every program understands", () => {
  const markdown = [
    "1. a\n   - b\n     - [x] c\n\n   more\n\n   ```ts\n   x\n   ```\n2. d",
    "| e<br>f |\n| ---: |",
    '<table>\n<tr>\n<td colspan="2">g<br>$h^2$</td>\n</tr>\n</table>',
    "![](https://files.example/1)",
  ].join("\n\n");
  const document = markdownToDocument(markdown);
  // The picture was read with an address. It now gets just an id, so the writer can reach the same
  // text only by way of the assets.
  document.content!.at(-1)!.content![0]!.attrs = { fileId: "1" };
  const assets = { 1: { url: "https://files.example/1" } };
  expect(documentToMarkdown(document, { whole: true, assets })).toBe(markdown);
});

describe("Markdown is read", () => {
  // Expectations are whole blocks, so a paragraph too many fails as much as a wrong mark. Several
  // cases hold what must stay plain words: prices, a type such as "vector<b>", tags the reader
  // doesn't know, even "<constructor>", a name that plain objects inherit.
  test.each<[what: string, markdown: string, blocks: DocumentNode[]]>([
    ["prices", "$5 and $6, $7-$8", [p("$5 and $6, $7-$8")]],
    [
      "a price in a formula",
      "$a\\\\$5$ b",
      [p({ type: "mathematics", attrs: { latex: "a\\$5", display: false } }, " b")],
    ],
    [
      "points that somebody has wrapped",
      "- checked by who\n  knows C:\\\\\n  them\n  - well\n\n  More\n  words",
      [
        node(
          "bulletList",
          undefined,
          item(
            p("checked by who knows C:\\ them"),
            node("bulletList", undefined, item(p("well"))),
            p("More words"),
          ),
        ),
      ],
    ],
    ["bold Chinese", "**中文。**后面", [p(text("中文。", "bold"), "后面")]],
    ["a line that goes on", "one\ntwo\n三\n四  \nend", [p("one two 三四", { type: "hardBreak" }, "end")]],
    [
      "a task among points",
      "- a\n- [X] b",
      [
        node("bulletList", undefined, item(p("a"))),
        node("taskList", undefined, node("taskItem", { checked: true }, p("b"))),
      ],
    ],
    [
      "code in a list",
      "1. a\n   ```ts\n   x\n\n     y\n   ```\n2. b",
      [
        node(
          "orderedList",
          { start: 1 },
          item(p("a"), node("codeBlock", { language: "ts" }, "x\n\n  y")),
          item(p("b")),
        ),
      ],
    ],
    [
      "a list with air",
      "- a\n\n  more\n\n  - b\n\n- c",
      [
        node(
          "bulletList",
          undefined,
          item(p("a"), p("more"), node("bulletList", undefined, item(p("b")))),
          item(p("c")),
        ),
      ],
    ],
    [
      "blocks to the right of their item",
      "1.\n      > a\n      > b\n\n     $$\n     x\n     $$\n2.\n   2. c",
      [
        node(
          "orderedList",
          { start: 1 },
          item({ type: "paragraph" }, node("blockquote", undefined, p("a b")), {
            type: "mathematicsBlock",
            attrs: { latex: "x" },
          }),
          item({ type: "paragraph" }, node("orderedList", { start: 2 }, item(p("c")))),
        ),
      ],
    ],
    [
      "what only looks like a table of ours",
      ":::kivdata{tableId='t'}\n:::",
      [p(":::kivdata{tableId='t'} :::")],
    ],
    [
      "HTML among words",
      "a<br>H<u>2</u> vector<b> <!-- x --><script>y</script> <constructor>z</constructor>",
      [
        p(
          "a",
          { type: "hardBreak" },
          "H",
          text("2", "underline"),
          " vector<b> <script>y</script> <constructor>z</constructor>",
        ),
      ],
    ],
    [
      "numbers above and below the line",
      "10<sup>−6</sup> m, **H<sub>2</sub>O**, x<sup>y",
      [p("10⁻⁶ m, ", text("H₂O", "bold"), ", x<sup>y")],
    ],
    [
      "the first page of a project",
      '<div align="center">\n<h1 align="center">\n  Sails\n</h1>\n</div>\n\n<ul>\n  <li>fast\n  <ul><li>light</li></ul></li>\n</ul>\n<hr/>',
      [
        node("heading", { level: 1 }, "Sails"),
        node("bulletList", undefined, item(p("fast")), item(p("light"))),
        { type: "horizontalRule" },
      ],
    ],
    [
      "an address in HTML",
      '<a href="https://a.example/?b=1&amp;c=2">d</a>',
      [p(linked("d", "https://a.example/?b=1&c=2"))],
    ],
    [
      "the tabs of a makefile",
      "- a\n  ```make\n  all:\n  \tcc a.c\n  ```\n\n\t\tb",
      [
        node(
          "bulletList",
          undefined,
          item(p("a"), node("codeBlock", { language: "make" }, "all:\n\tcc a.c"), p("b")),
        ),
      ],
    ],
    ["a fence that never ends", "```\na\n# b", [node("codeBlock", undefined, "a\n# b")]],
    [
      "named addresses",
      "[a][shop], [Shop]\n\n[shop]: https://shop.example",
      [p(linked("a", "https://shop.example"), ", ", linked("Shop", "https://shop.example"))],
    ],
    [
      "addresses in words",
      "see (https://a.example/b_c_d). 见https://a.example，好",
      [
        p(
          "see (",
          linked("https://a.example/b_c_d", "https://a.example/b_c_d"),
          "). 见",
          linked("https://a.example", "https://a.example"),
          "，好",
        ),
      ],
    ],
    [
      "a video",
      "[YouTube](https://youtu.be/abcdefgh)",
      [{ type: "youtube", attrs: { src: "https://youtu.be/abcdefgh" } }],
    ],
  ])("%s", (_, markdown, blocks) => {
    expect(markdownToDocument(markdown)).toEqual(doc(...blocks));
  });

  test("lists end where another kind begins, but a task may stand among points", () => {
    // Puts the list's type, its items' types and the index of the first line not read into one
    // flat array.
    const types = (markdown: string) => {
      const { node: list, next } = parseMarkdownList(markdown.split("\n"), 0, 0, 0);
      return [list.type, ...list.content!.map(({ type }) => type), next];
    };
    expect(types("- a\n- [ ] b")).toEqual(["bulletList", "listItem", "taskItem", 2]);
    expect(types("- [ ] a\n- b")).toEqual(["taskList", "taskItem", 1]);
  });

  test("only quoted spans above 1 join cells", () => {
    // The quoted "2" is kept and the "1" leaves no attributes behind. The span of 3 has no quotes,
    // so the tag reader doesn't take it up.
    const row = parseHtmlTable(
      '<TABLE><tr><td colspan="2">a &lt; <b>b</b></td><td colspan="1">c</td><th rowspan=3>d</th></tr></TABLE>',
    );
    expect(row.content![0]!.content).toEqual([
      node("tableCell", { colspan: 2 }, p("a < ", text("b", "bold"))),
      node("tableCell", undefined, p("c")),
      node("tableHeader", undefined, p("d")),
    ]);
  });
});

test("words come back as they were, whatever signs are among them", () => {
  // The seed decides the whole paragraph, so a failure comes back on each run, and the Markdown
  // given to expect shows up in its message.
  for (let seed = 1; seed <= 3_000; seed++) {
    const written = randomParagraph(createRandom(seed));
    const markdown = documentToMarkdown(doc(written));
    expect(letters(markdownToDocument(markdown)), markdown).toEqual(letters(doc(written)));
    // The same words once more, as a point of a list and for readers outside, where marks may be
    // written as tags.
    const listed = documentToMarkdown(doc(node("bulletList", undefined, item(written))), { whole: true });
    const [list] = markdownToDocument(listed).content!;
    // The item holds the paragraph just as the document does, so both sides give the same string.
    expect(letters(list!.content![0]!), listed).toEqual(letters(doc(written)));
  }
});

// Each text would take far too long, or nest too deeply, if the reader searched to the end for
// each open sign or called itself for each level.
test.each([
  ["deep quotes", "> ".repeat(5_000) + "a"],
  ["deep lists", Array.from({ length: 500 }, (_, depth) => `${"  ".repeat(depth)}- a`).join("\n")],
  ["open signs", "*a _b [c ![d `".repeat(10_000)],
  ["open addresses", "[a](b".repeat(10_000)],
  ["open tags", "<a <b><u>".repeat(10_000)],
  ["long paragraphs", "a\n".repeat(100_000)],
  ["loose lists", "- a\n\n".repeat(50_000)],
  ["wide gaps", `a${" ".repeat(200_000)}b`],
  ["pictures in the text", `![a](data:image/png;base64,${"A".repeat(8_000_000)})`],
  ["a quote to the left of its item", "  - a\n   > b"],
  ["open lists of HTML", "<ul>\n".repeat(20_000) + "</ul>".repeat(20_000) + " a"],
  ["open blocks", "$$ a\n<table>\n".repeat(10_000)],
])("%s hold nobody up", (_, markdown) => {
  // the thread's own work: a busy machine may take several times as long
  const before = process.threadCpuUsage();
  const read = markdownToDocument(markdown);
  // Building the nodes and checking them throws if the reader made something that the schema
  // forbids, so speed isn't bought with a broken document.
  documentSchema.nodeFromJSON(read).check();
  const { user, system } = process.threadCpuUsage(before);
  // The usage comes in microseconds; divided by 1000 it is compared with ten seconds.
  expect((user + system) / 1000).toBeLessThan(10_000);
});

test("plain text has a line for each block", () => {
  const markdown = "# A\n\n- **b**\n    - c\n\n| d | e |\n| --- | --- |\n| f | $g$ |\n\n```\nh\ni\n```";
  // Cells of a row are divided by tabs, a formula gives its source, and the levels of lists are
  // lost.
  expect(plaintextFromMarkdown(markdown)).toBe("A\nb\nc\nd\te\nf\tg\nh\ni");
});

function linked(words: string, href: string): DocumentNode {
  // The marks come after the spread, so they would replace any that text() had set.
  return { ...text(words), marks: [{ type: "link", attrs: { href } }] };
}

// ---- Any words at all

function createRandom(seed: number) {
  // The state stays below 2 ** 31, so next() gives 0 up to but not including 1, and the index
  // never passes the last value. One more pick anywhere changes all that come after it for the
  // same seed.
  let state = seed * 7_919;
  const next = () => (state = (state * 1_103_515_245 + 12_345) % 2 ** 31) / 2 ** 31;
  return <Value>(values: readonly Value[]): Value => values[Math.floor(next() * values.length)]!;
}

/**
 * Signs and beginnings of blocks that could be taken for Markdown once they meet. The list is
 * split at "|", so that sign can't be a piece itself.
 */
const PIECES =
  'a|b c|*|**|_|__|~|~~|`|[|]|(|)|!|$|$5|5$|<b>|</b>|<|&amp;|&|\\|#|# |- |1. |> | |中文|。|🎂|:::|---|===|+|[x]|[ ] |http|x_y|"|\\*|![|](|<!--|[a]: b|2'.split(
    "|",
  );

function randomParagraph(pick: ReturnType<typeof createRandom>): DocumentNode {
  // The order of the types counts: letters() keeps it, and the reader gives marks back in the
  // order of MARKS. A link comes in one of three cases, each other mark in one of four.
  const marks = (): DocumentMark[] => [
    ...pick([
      [],
      [],
      [{ type: "link", attrs: { href: pick(["#x", "https://a.example/x y", "https://a.example/b_(c)$d"]) } }],
    ]),
    ...["bold", "italic", "strike", "code"].flatMap((type) => pick([[], [], [], [{ type }]])),
  ];
  const child = pick([1, 2, 3, 4]);
  return p(
    ...Array.from({ length: child }, (): DocumentNode => {
      // Up to three pieces are joined without a gap, so that "*" and "*" may become "**", or "[x]"
      // may meet "(".
      const words = Array.from({ length: pick([1, 2, 3]) }, () => pick(PIECES)).join("");
      // "5" could be taken for a price, and "a$b" needs its sign escaped.
      const formula = { type: "mathematics", attrs: { latex: pick(["x^2", "5", "a$b", "[0,1)"]) } };
      // All four candidates are made before one is picked, so each child uses up random numbers
      // for words it may not show.
      return pick([
        { type: "text", text: words, marks: marks() },
        { type: "text", text: words },
        formula,
        { type: "hardBreak" },
      ]);
    }),
  );
}

/**
 * Each letter with its marks, so that it doesn't matter how they are divided. Blanks at the ends and their marks don't
 * count.
 */
function letters({ content = [] }: DocumentNode): string {
  // Each block puts its type in front of its children, so a paragraph that was split in two is
  // noticed.
  const nodes = content.flatMap(
    (block) => [{ type: block.type }, ...(block.content ?? [])] as DocumentNode[],
  );
  return nodes
    .map(({ type, text: words, attrs, marks = [] }) => {
      // Nodes without words become a tag with their formula, such as "<mathematics x^2>"; for
      // blocks that part is "undefined".
      if (!words) return type === "hardBreak" ? "\n" : `<${type} ${String(attrs?.latex)}>`;
      // The first letter of the type is enough here, as bold, italic, strike, code and link all
      // differ in it.
      const about = marks.map((mark) => mark.type[0] + String(mark.attrs?.href ?? "")).join();
      // A bold "ab" becomes "a{b}b{b}", however it was divided. Array.from goes by whole
      // characters, so "🎂" isn't cut in half. Since a brace follows each letter, a ">" from the
      // words can't be mistaken for the end of a tag when blanks are removed below.
      return Array.from(words, (letter) => (letter === " " ? letter : `${letter}{${about}}`)).join("");
    })
    .join("")
    .replace(/ *\n */g, "\n")
    .replace(/(^|>)\s+/g, "$1")
    .trim();
}
