/*
 * Sends files through import and export over HTTP, against one backend that is started once and
 * shared by all tests here. Word files are samples, written with `docx`, or unzipped, changed and
 * zipped again. `bringIn` posts a file and hands back the answer; `read`, `markdownOf` and `ask`
 * then fetch what was stored, to be compared as Markdown, blocks, comment threads or error codes.
 * Documents pile up in one organization, so a test finds its own by the id that it was given.
 */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import {
  CommentRangeEnd,
  CommentRangeStart,
  CommentReference,
  Document,
  ExternalHyperlink,
  HeadingLevel,
  LevelFormat,
  Packer,
  Paragraph,
  TextRun,
} from "docx";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type CommentThreadList,
  DOCUMENT,
  DOCUMENT_COMMENT,
  DOCUMENT_IMPORT,
  type DocumentAnswer,
  type DocumentDetail,
  type ImportedDocument,
  type ImportJobRecord,
  type ImportJobResultRecord,
  type TextExport,
} from "#protocol/api/document.ts";
import { HOST_HEADER, HOST_KEY_FILE, HOST_KEY_HEADER } from "#protocol/api/notice.ts";
import { withQuery } from "#protocol/api/path.ts";
import { FIELD, type FieldList, RECORD, TABLE } from "#protocol/api/table.ts";
import { type PresignAnswer, STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "../../../tests/patience.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";

/**
 * Set in `beforeAll` and read by the helpers below, so these can't be called while tests are still
 * being collected.
 */
let backend: TestBackend;
let ann: TestPerson;
let organizationId: string;

beforeAll(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organizationId] = [team.owner, team.id];
});
afterAll(() => backend.close());

const sample = (name: string) => readFileSync(join(import.meta.dirname, "samples", name));

/**
 * For calls that must succeed: a refusal is thrown with its code, which then shows up as the
 * reason why the test failed. Tests that expect a refusal use `bringIn` or `backend.request`
 * instead.
 */
async function ask<Data>(method: string, path: string, body?: unknown): Promise<Data> {
  const { success, code, data } = await backend.request<Data>(method, path, { token: ann.token, body });
  if (!success) throw new Error(code);
  return data!;
}

/**
 * Sends raw bytes and returns the response unread, for files that don't travel as JSON. Besides
 * the person's token it shows the host key, read from the backend's data folder at the time of the
 * call. `body` is left out entirely when there is none, since `fetch` refuses a GET that has one.
 */
async function send(method: string, path: string, body?: Uint8Array) {
  const hostKey = readFileSync(join(backend.dataDir, HOST_KEY_FILE), "utf8");
  const headers = { [HOST_HEADER]: "test", [HOST_KEY_HEADER]: hostKey, Authorization: `Bearer ${ann.token}` };
  return fetch(`${backend.url}/api${path}`, { method, headers, ...(body && { body: Buffer.from(body) }) });
}

/**
 * Doesn't throw on a refusal: the answer has either `data` or a `code`, and the tests of
 * unreadable files look at the latter.
 */
async function bringIn(name: string, content: Uint8Array) {
  const query = { organization_id: organizationId, name };
  const response = await send("POST", withQuery(DOCUMENT_IMPORT.FILE, query), content);
  return (await response.json()) as { code?: string; data?: ImportedDocument };
}
const read = (id: string) => ask<DocumentDetail>("GET", DOCUMENT.DETAIL(id));
const markdownOf = async (id: string) =>
  (await ask<{ markdown: string }>("GET", DOCUMENT.MARKDOWN(id))).markdown;

/** A node without what belongs to the one document alone. */
const bare = (node: DocumentNode): DocumentNode => {
  // Block ids are dropped, while a picture's id becomes a fixed word: two trees are still unequal
  // if one of them has lost its picture.
  const { blockId: _, fileId, ...attrs } = node.attrs ?? {};
  return {
    ...node,
    attrs: { ...attrs, ...(fileId ? { fileId: "picture" } : {}) },
    ...(node.content && { content: node.content.map(bare) }),
  };
};

// The sample is brought in once and then again in three formats, so the test gets four times the
// usual patience.
it(
  "a Word document comes in whole, and goes out and in again as it was",
  async () => {
    const { data } = await bringIn("worksheet.docx", sample("worksheet.docx"));
    const { id, title } = data!.document;
    expect(title).toBe("Arbeitsblatt: Kreise und Kugeln");
    const text = await markdownOf(id);
    expect(text).toContain("$A=\\pi r^{2}$");
    expect(text).toContain("\\int_{0}^{2\\pi} \\frac{r^{2}}{2}");
    // The indents show that the lists kept their depth: a numbered list within a numbered one, and
    // a bullet list within that.
    expect(text).toContain("1. Zeichne den Kreis.\n   1. Nimm einen Zirkel.\n      - Die Spitze");
    expect(text).toContain("| 2 cm | 12,57 | 12,57 |");
    const { content, assets } = await read(id);
    expect(Object.keys(assets)).toHaveLength(1);
    expect(JSON.stringify(content)).toContain('"alt":"Haus am Hang","width":227');

    // The Markdown file has the title's words as its name but no colon. `takeTitle` compares names
    // by letters and digits alone, so such a name still equals a heading that has the colon.
    for (const [format, name] of [
      ["docx", "again.docx"],
      ["html", "again.html"],
      ["markdown", "Arbeitsblatt Kreise und Kugeln.md"],
    ] as const) {
      // A Word file comes as bytes from its own address; HTML and Markdown come as a string within
      // a JSON answer.
      const file =
        format === "docx"
          ? new Uint8Array(await (await send("GET", `${DOCUMENT.EXPORT(id)}?format=docx`)).arrayBuffer())
          : Buffer.from(
              (await ask<TextExport>("GET", withQuery(DOCUMENT.TEXT_EXPORT(id), { format }))).content,
            );
      const again = (await bringIn(name, file)).data!;
      expect(again).toMatchObject({ skipped_images: 0, document: { title } });
      const copy = await read(again.document.id);
      // The copy's picture is stored under an id of its own, so the ids are cut from both texts.
      // One replacement is enough because the sample has a single picture.
      expect(copy.content!.description_markdown.replace(/asset\/[\w-]+/, "")).toBe(
        content!.description_markdown.replace(/asset\/[\w-]+/, ""),
      );
      expect(Object.keys(copy.assets)).toHaveLength(1);
      // HTML is held to the strictest measure, the same tree of blocks with its attributes. For
      // the other two formats, equal Markdown is enough.
      if (format === "html")
        expect(bare(copy.content!.description_json)).toEqual(bare(content!.description_json));
    }
  },
  4 * TEST_TIMEOUT_MS,
);

it("the colours of words come back from a Word file, and those of other programs as the nearest of ours", async () => {
  // Names the text by its two colours and puts bold between the marks. Bold has no colour and
  // falls out of the list compared at the end.
  const colored = (color: string, background: string) => ({
    type: "text",
    text: `${color} on ${background}`,
    marks: [
      { type: "textStyle", attrs: { color } },
      { type: "bold" },
      { type: "highlight", attrs: { color: background } },
    ],
  });
  const body = (content: object[]) => ({ type: "doc", content: [{ type: "paragraph", content }] });
  const { document } = await ask<DocumentAnswer>("POST", DOCUMENT.CREATE, {
    organization_id: organizationId,
    title: "Colours",
    pm_json: body([
      colored("#b0281f", "#ebebeb"),
      { type: "text", text: " and " },
      colored("#0070C0", "#FFFF00"),
    ]),
  });
  const file = await send("GET", `${DOCUMENT.EXPORT(document.id)}?format=docx`);
  const { data } = await bringIn("Colours.docx", new Uint8Array(await file.arrayBuffer()));
  const { content } = await read(data!.document.id);
  // Gives a list of colours for each piece of text, the letters' colour before the background. A
  // piece without marks, like " and ", gives an empty list, so the pieces keep their places.
  const marks = content!.description_json.content![0]!.content!.map((word) =>
    (word.marks ?? []).flatMap(({ attrs }) => attrs?.["color"] ?? []),
  );
  // The first pair returns unchanged. In the second, `#0070C0` and `#FFFF00` have become other
  // values, the nearest of the document's own colours.
  expect(marks).toEqual([["#b0281f", "#ebebeb"], [], ["#1f5fa8", "#f8eec2"]]);
});

it("words of a Word file in its usual colour come in, and so do links", async () => {
  // This is the blue that Word usually gives to links, and `auto` below is its word for the
  // default colour of text. Neither was chosen for these words in particular.
  const link = new TextRun({ text: "a link", style: "Hyperlink", color: "0563C1" });
  const children = [
    new TextRun({ text: "Black beside ", color: "auto" }),
    new ExternalHyperlink({ link: "https://example.com/", children: [link] }),
  ];
  const file = await Packer.toBuffer(
    new Document({ sections: [{ children: [new Paragraph({ children })] }] }),
  );
  const { data } = await bringIn("plain.docx", file);
  expect(await markdownOf(data!.document.id)).toBe("Black beside [a link](https://example.com/)");
});

it("comments of a Word file stand at their words, with their answers", async () => {
  // A line break in the text starts a new paragraph of the comment, so comment 0 has two
  // paragraphs and the others have one. The ids given out further down count on this.
  const say = (id: number, text: string) => ({
    id,
    author: "Nora & Tom",
    date: new Date("2025-04-02T10:15:00Z"),
    children: text.split("\n").map((line) => new Paragraph(line)),
  });
  const reference = (id: number) => new TextRun({ children: [new CommentReference(id)] });
  const first = new TextRun("The fee is ");
  const fee = new TextRun({ text: "20 euros", color: "FF0000" });
  // Comment 3 encloses the title and comment 0 the fee. Comment 1 has no place in the text, as it
  // is going to be an answer, and comment 2 has a reference but no range until the XML is changed
  // below.
  const written = await Packer.toBuffer(
    new Document({
      comments: {
        children: [say(0, "Still?\nIt was 25."), say(1, "Yes."), say(2, "Both."), say(3, "Title")],
      },
      sections: [
        {
          children: [
            new Paragraph({
              heading: HeadingLevel.TITLE,
              children: [
                new CommentRangeStart(3),
                new TextRun("Market"),
                new CommentRangeEnd(3),
                reference(3),
              ],
            }),
            new Paragraph({
              children: [
                first,
                new CommentRangeStart(0),
                fee,
                new CommentRangeEnd(0),
                reference(0),
                new TextRun("."),
              ],
            }),
            new Paragraph({ bullet: { level: 0 }, children: [new TextRun("Bring one table.")] }),
            new Paragraph({ bullet: { level: 0 }, children: [new TextRun("Bring a bell."), reference(2)] }),
          ],
        },
      ],
    }),
  );
  // The finished file is opened again to put in what is still missing: a range that runs across
  // paragraphs, and the links between comments.
  const files = unzipSync(written);
  const change = (name: string, by: (text: string) => string) => {
    files[name] = strToU8(by(strFromU8(files[name]!)));
  };
  // from the first entry of the list to the second one, between paragraphs as some programs have it
  change("word/document.xml", (text) => {
    // The lookahead splits before a list entry without eating its start, so the parts can be
    // joined again unchanged.
    const [before, ...entries] = text.split(/(?=<w:p><w:pPr><w:pStyle w:val="ListParagraph")/);
    // `replace` takes the first closing tag, which is that of the second entry. The range thus
    // ends right behind this entry and not inside it.
    const last = entries[1]!.replace("</w:p>", '</w:p><w:commentRangeEnd w:id="2"/>');
    return `${before}<w:commentRangeStart w:id="2"/>${entries[0]}${last}`;
  });
  // In the order of the paragraphs: AA and A1 belong to comment 0, B1 to its answer, C1 to comment
  // 2 and D1 to comment 3.
  const paragraphs = ["AA", "A1", "B1", "C1", "D1"];
  // The replacement is a function so that it runs anew for every paragraph and takes the next id;
  // a plain string would give the same id to all.
  change("word/comments.xml", (text) =>
    text.replace(/<w:p>/g, () => `<w:p w14:paraId="${paragraphs.shift()}">`),
  );
  // Word knows a comment by its last paragraph, so comment 0 is meant by A1 and not by AA. It is
  // marked as done, and B1 names it as its parent. C1 and D1 have no entry, and their threads are
  // expected to be open.
  files["word/commentsExtended.xml"] = strToU8(
    '<w15:commentsEx><w15:commentEx w15:paraId="A1" w15:done="1"/><w15:commentEx w15:paraId="B1" w15:paraIdParent="A1" w15:done="0"/></w15:commentsEx>',
  );

  const { data } = await bringIn("market.docx", zipSync(files));
  const { id, title } = data!.document;
  expect([title, await markdownOf(id)]).toEqual([
    "Market",
    "The fee is 20 euros.\n\n- Bring one table.\n- Bring a bell.",
  ]);
  const { threads } = await ask<CommentThreadList>("GET", DOCUMENT_COMMENT.THREADS(id));
  // The heading has become the title, so two blocks are left: the paragraph and the whole list.
  const [one, list] = (await read(id)).content!.description_json.content!.map(
    ({ attrs }) => attrs!["blockId"],
  );
  // "The fee is " has 11 letters and "20 euros" 8, hence 11 to 19. In the list the entries have 16
  // and 13, hence 29: the line break in `selected_text` isn't counted. The comment on "Market"
  // keeps its words but belongs to the document, since its block is gone from the text. Author and
  // day stand in the message itself, as its first line.
  expect(
    threads.map(({ scope, status, selected_text, anchor, messages }) => [
      scope,
      status,
      selected_text,
      [anchor.block_ids, anchor.start_offset, anchor.end_offset],
      ...messages.map(({ body }) => body),
    ]),
  ).toEqual([
    [
      "text_range",
      "resolved",
      "20 euros",
      [[one], 11, 19],
      "Nora & Tom, 2025-04-02:\nStill?\nIt was 25.",
      "Nora & Tom, 2025-04-02:\nYes.",
    ],
    [
      "text_range",
      "open",
      "Bring one table.\nBring a bell.",
      [[list], 0, 29],
      "Nora & Tom, 2025-04-02:\nBoth.",
    ],
    ["document", "open", "Market", [undefined, undefined, undefined], "Nora & Tom, 2025-04-02:\nTitle"],
  ]);
});

it("the clauses and headings of a Word document keep their numbers, also behind a paragraph between two of them", async () => {
  const point = (text: string, level = 0) =>
    new Paragraph({ text, numbering: { reference: "clauses", level } });
  const level = { level: 0, format: LevelFormat.DECIMAL, text: "%1." };
  const sub = { level: 1, format: LevelFormat.LOWER_LETTER, text: "%2)" };
  // Starts at 11, so that the number needs two Chinese digits. A heading in Markdown has no number
  // of its own, which is why 第十一章 is expected as part of its words.
  const chapter = { level: 0, format: LevelFormat.CHINESE_COUNTING, text: "第%1章", start: 11 };
  const config = [
    { reference: "clauses", levels: [level, sub] },
    { reference: "chapters", levels: [chapter] },
  ];
  const heading = { heading: HeadingLevel.HEADING_2, numbering: { reference: "chapters", level: 0 } };
  // The remark cuts the list in two, and the second part has to go on with 2 instead of starting
  // over. The lettered level below it comes out with a plain 1.
  const children = [
    new Paragraph({ text: "付款", ...heading }),
    point("First"),
    new Paragraph("A remark."),
    point("Second"),
    point("Part", 1),
    point("Third"),
  ];
  const file = await Packer.toBuffer(new Document({ numbering: { config }, sections: [{ children }] }));
  const { data } = await bringIn("clauses.docx", file);
  expect(await markdownOf(data!.document.id)).toBe(
    "## 第十一章 付款\n\n1. First\n\nA remark.\n\n2. Second\n   1. Part\n3. Third",
  );
});

it("tables that stand in a document go out with their first rows", async () => {
  const table = await ask<{ id: string }>("POST", TABLE.CREATE, {
    organization_id: organizationId,
    name: "Boats",
  });
  const { fields } = await ask<FieldList>("GET", FIELD.LIST(table.id));
  const weight = await ask<{ id: string }>("POST", FIELD.CREATE, {
    table_id: table.id,
    name: "Weight",
    field_type: "number",
  });
  // One record more than the 200 that an export shows. The bar in the names would open another
  // column in a Markdown table if it weren't escaped.
  const records = Array.from({ length: 201 }, (_, boat) => ({
    [fields[0]!.id]: `Boat | ${boat}`,
    [weight.id]: 1234.5,
  }));
  await ask("POST", RECORD.BULK_CREATE, { table_id: table.id, records });
  // The block's own title is "x", but the export is expected to show the name of the table,
  // "Boats".
  const pm_json = {
    type: "doc",
    content: [{ type: "kivdataBlock", attrs: { tableId: table.id, title: "x" } }],
  };
  const { document } = await ask<DocumentAnswer>("POST", DOCUMENT.CREATE, {
    organization_id: organizationId,
    title: "",
    pm_json,
  });
  const { content } = await ask<TextExport>(
    "GET",
    withQuery(DOCUMENT.TEXT_EXPORT(document.id), { format: "markdown" }),
  );
  // The name of the first column is left open, because that field comes with the new table and
  // isn't named here.
  expect(content).toMatch(
    /^\*\*Boats\*\*\n\n\| .+ \| Weight \|\n\| --- \| --- \|\n\| Boat \\\| 0 \| 1,234\.5 \|\n/,
  );
  // Counting starts at 0, so boat 199 is the 200th and last row, and the line below tells how many
  // there are in all.
  expect(content).toMatch(/\| Boat \\\| 199 \| 1,234\.5 \|\n\n1–200 \/ 201\n$/);
});

it("pictures that a Word document only names aren't fetched", async () => {
  const files = unzipSync(sample("worksheet.docx"));
  const change = (name: string, by: (text: string) => string) => {
    files[name] = strToU8(by(strFromU8(files[name]!)));
  };
  // Turns the picture inside the file into one that is linked, and the next change points the link
  // to an address outside the file. Both are needed: one names the kind of reference, the other
  // its target.
  change("word/document.xml", (text) => text.replace(/r:embed=/g, "r:link="));
  change("word/_rels/document.xml.rels", (text) =>
    text.replace(/Target="media[^"]*"/, `Target="${backend.url}/picture.png" TargetMode="External"`),
  );
  const { data } = await bringIn("linked.docx", zipSync(files));
  // The picture counts as skipped, and its description stays in the text in its place.
  expect(data!.skipped_images).toBe(1);
  expect(await markdownOf(data!.document.id)).toContain("Haus am Hang");
});

it("a window imports an uploaded file, also after a restart, and learns why another one can't be read", async () => {
  // Goes the way of a window: ask for an address, put the bytes there, confirm the upload, then
  // start a job with the stored file. It returns the job's id without waiting for the job's end.
  // The length counts letters, which equals the bytes for the plain texts used here.
  const upload = async (name: string, content: string) => {
    const file = { file_name: name, file_size: content.length, content_type: "text/plain" };
    const organization = { organization_id: organizationId };
    const { presigned_url, object_key } = await ask<PresignAnswer>("POST", STORAGE.PRESIGN, {
      ...file,
      ...organization,
    });
    await fetch(presigned_url, { method: "PUT", body: content, headers: { "Content-Type": "text/plain" } });
    const { file_id } = await ask<StoredFileRecord>("POST", STORAGE.CONFIRM, { object_key });
    const body = { ...organization, space_id: null, file_record_id: file_id };
    return (await ask<{ job: ImportJobRecord }>("POST", DOCUMENT_IMPORT.CREATE_JOB, body)).job.id;
  };
  const jobOf = async (id: string) =>
    (await ask<{ job: ImportJobRecord }>("GET", DOCUMENT_IMPORT.JOB(id))).job;
  // The job runs on its own after the request, so its status is asked for again and again until it
  // is no longer "running", whether it went well or not.
  const ended = (id: string) =>
    expect.poll(async () => (await jobOf(id)).status, { timeout: PATIENCE_MS }).not.toBe("running");

  // The picture's address is relative and the file doesn't hold it, so its description "red" is
  // what remains.
  const notes = await upload("notes.md", "# Notes\n\nOne ![red](house.png)");
  // Plain words under the name of a Word file: they have none of the known beginnings, and for
  // `.docx` that means damaged instead of being read as text.
  const broken = await upload("letter.docx", "no letter");
  await ended(notes);
  await ended(broken);
  expect(await jobOf(broken)).toMatchObject({
    status: "failed",
    error_message: expect.stringMatching(/damaged/),
    code: "FILE_DAMAGED",
  });
  // Nobody waits for this job, so the crash may find it running or done, and both outcomes are
  // right. What it must not do is stay "running" for ever.
  const late = await upload("late.md", "Late");
  await backend.crash();
  expect((await jobOf(late)).status).toMatch(/interrupted|ready/);
  // This job had ended before the crash, so its result has to come from what was stored. It is
  // "partial" because of the one picture left out.
  const { job } = await ask<{ job: ImportJobResultRecord }>("GET", DOCUMENT_IMPORT.JOB_RESULT(notes));
  expect(job).toMatchObject({
    status: "partial_ready",
    result_payload: { title: "Notes", markdown: "One red", skipped_images: 1 },
  });
});

// The three sources of a title in turn: the `title` line above the text, without its quotes; the
// single top heading, even behind such lines; and at last the file's name without its ending.
it.each([
  ['---\ntitle: "Rye bread"\n---\n\nFlour', "Rye bread"],
  ["---\ntags: cake\n---\n\n# Plum cake\n\nEggs", "Plum cake"],
  ["Salt", "recipe"],
])("%j is called %s", async (text, title) => {
  expect((await bringIn("recipe.md", Buffer.from(text))).data!.document.title).toBe(title);
});

// The same first bytes lead to different reasons by name. An old office container called `.docx`
// is taken for a file with a password, while `.doc` is a kind that isn't read. A zip called
// `.xlsx` is refused before it is opened, but as `.docx` it is opened and turns out to be broken.
// The picture's bytes are no text at all.
it.each([
  ["locked.docx", Buffer.from("d0cf11e0a1b11ae1", "hex"), "FILE_LOCKED"],
  ["old.doc", Buffer.from("d0cf11e0a1b11ae1", "hex"), "FILE_KIND_UNSUPPORTED"],
  ["sheet.xlsx", Buffer.from("504b0304", "hex"), "FILE_KIND_UNSUPPORTED"],
  ["cut.docx", Buffer.from("504b0304", "hex"), "FILE_DAMAGED"],
  ["picture.png", Buffer.from("89504e470d0a1a0a0000", "hex"), "FILE_KIND_UNSUPPORTED"],
])("%s is refused with its reason", async (name, content, reason) => {
  expect((await bringIn(basename(name), content)).code).toBe(reason);
});

it("an agent's edit finds its place in the text as it is now, or changes nothing", async () => {
  const body = {
    organization_id: organizationId,
    title: "Plan",
    markdown: "One.\n\nTwo and two.\n\n- a\n  - b",
  };
  const { document } = await ask<DocumentAnswer>("POST", DOCUMENT.CREATE, body);
  const { id } = document;
  // Returns the whole answer instead of throwing, since two of the calls below are meant to be
  // refused.
  const edit = (...edits: object[]) =>
    backend.request<{ changed_block_ids: string[] }>("POST", DOCUMENT.EDIT(id), {
      token: ann.token,
      body: { edits },
    });
  const one = { old_text: "One", new_text: "First" };
  // Letters are compared with their case: "two" fits once in "Two and two.", so the two edits
  // change one block each.
  expect((await edit(one, { old_text: "two", new_text: "2" })).data!.changed_block_ids).toHaveLength(2);
  // "a" stands in "and" as well as in the list, and an edit with more than one possible place is
  // refused.
  expect((await edit({ old_text: "a", new_text: "b" })).code).toBe("TEXT_AMBIGUOUS");
  // The first edit would fit, but "One" is gone since the call above. The text read next has no
  // "c", which shows that edits sent together are made all or not at all.
  expect((await edit({ old_text: "  - b", new_text: "  - b\n  - c" }, one)).code).toBe("TEXT_NOT_FOUND");
  expect(await markdownOf(id)).toBe("First.\n\nTwo and 2.\n\n- a\n  - b");
  // The same edit now goes through by itself, so it was the other one that held it back.
  await edit({ old_text: "  - b", new_text: "  - b\n  - c" });
  await ask("POST", DOCUMENT.EDIT(id), { append: "## End" });
  expect(await markdownOf(id)).toBe("First.\n\nTwo and 2.\n\n- a\n  - b\n  - c\n\n## End");
});
