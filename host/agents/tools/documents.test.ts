/*
 * Runs agents with a scripted model against a started engine and checks what the document tools
 * answer, store and write. Each script returns one tool call per turn and records the last message
 * it was sent, so the results can be compared in the order of the steps. The first test covers the
 * whole round of making, finding, editing, importing and exporting, the second the pictures that
 * texts name.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import {
  CommentRangeEnd,
  CommentRangeStart,
  CommentReference,
  Document,
  HeadingLevel,
  ImageRun,
  Packer,
  Paragraph,
  TextRun,
} from "docx";
import { afterEach, expect, it } from "vitest";
import { type Script, textOf } from "../../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../../tests/startEngine.ts";
import { startWork } from "../../../tests/startWork.ts";

/**
 * Set by each test as soon as its engine runs, so that afterEach can close it even if an
 * expectation fails.
 */
let test: TestEngine;
afterEach(() => test.close());

it("an agent makes, finds, reads and changes documents, brings files in and out, and leaves them as tabs", async () => {
  // Gets the last message of each model turn. The first entry is what the person asked, so
  // words[n] is the answer to the n-th step.
  const words: string[] = [];
  let [made, found] = ["", ""];
  const script: Script = ({ messages }) => {
    const last = textOf(messages.at(-1)!.content);
    words.push(last);
    // The ids come out of the tools' answers, as a model would read them. The ||= keeps the first
    // match, so that later answers can't replace it.
    made ||= /document_id ([\w-]+)/.exec(last)?.[1] ?? "";
    found ||= /^document ([\w-]+) "Plan"/.exec(last)?.[1] ?? "";
    // Built anew in each turn, because the later steps need ids that earlier answers have brought.
    const steps: [string, Record<string, unknown>][] = [
      ["create_document", { title: "Plan", markdown: "# Plan\n\nIt costs \\(a+b\\).\n\n- one\n- two" }],
      ["find_resources", { types: ["document"] }],
      [
        "edit_document",
        { document_id: found, edits: [{ old_text: "- two", new_text: "- 2" }], append: "End" },
      ],
      ["read_document", { document_id: made }],
      ["export_resource", { id: made, path: "out/plan.md", format: "md" }],
      ["import_resource", { path: "notes.txt" }],
      ["read_file", { path: "offer.docx" }],
      ["read_file", { path: "damaged.pdf" }],
      ["read_document", { document_id: "none" }],
      // nobody is asked about it
      ["edit_document", { document_id: made, edits: [{ old_text: "- three", new_text: "- 3" }] }],
    ];
    // After the last step there is no entry, and the text "Done." ends the run.
    const [call, input] = steps[words.length - 1] ?? [];
    return call ? [{ call, input: input! }] : [{ text: "Done." }];
  };
  // The PDF holds nothing but the start of a header, so reading it must fail.
  const files = { "notes.txt": "*as it is*", "offer.docx": await offer(), "damaged.pdf": "%PDF-" };
  const { test: engine, page, workingDir, approve } = await startWork(script, files);
  test = engine;
  const spaceId = test.workspace.id;
  await page.ask.startRun(test.request("Plan it", { workingDir, spaceId }));
  // Four approvals for ten steps: finding and reading don't ask. The last edit doesn't either, as
  // its old_text isn't in the document and the trial fails beforehand.
  const asked = [await approve(1), await approve(2), await approve(3), await approve(4)].flat();
  expect(asked).toEqual(["create_document", "edit_document", "export_resource", "import_resource"]);
  await page.ended();

  // One expectation per step, in the same order. The document is read without its "# Plan", since
  // a heading equal to the title is dropped on creation, and \(a+b\) has become $a+b$.
  expect(words.slice(1)).toEqual([
    expect.stringContaining("[Plan](norvane://resource/kivdoc/"),
    expect.stringContaining(made),
    expect.stringMatching(/^Changed "Plan"/),
    'The document "Plan":\n\nIt costs $a+b$.\n\n- one\n- 2\n\nEnd',
    expect.stringContaining("plan.md"),
    expect.stringMatching(/^Created "notes"/),
    '1\t# Offer\n2\t\n3\t12 **chairs**\n4\t\n5\t[Comment on "chairs": Ann, 1970-01-01: Which?]\n\n(Not shown: 1 picture(s).)',
    expect.stringContaining("damaged"),
    expect.stringContaining("There is no such document"),
    expect.stringContaining("- three"),
  ]);
  // The exported file carries the title as a heading again, although the stored text has none.
  expect(readFileSync(join(workingDir, "out/plan.md"), "utf8")).toBe(
    "# Plan\n\nIt costs $a+b$.\n\n- one\n- 2\n\nEnd\n",
  );
  const blocks = (await test.storedMessages()).at(-1)!.content_blocks_json!;
  // Compares only the fields named here; the first block is left out.
  expect(blocks.slice(1)).toMatchObject([
    { kind: "resource_ref", summary: "notes", payload: { resource_type: "kivdoc", auto_register: true } },
    { kind: "file", payload: { relative_path: "out/plan.md" } },
    { kind: "resource_ref", payload: { resource_id: made } },
  ]);
});

/** A Word file with a comment and a picture. */
function offer(): Promise<Buffer> {
  const children = [new Paragraph("Which?")];
  // The range marks and the reference carry the comment's id 0. They tie it to "chairs", which is
  // how the expected text can name the commented word.
  const chairs = [
    new TextRun("12 "),
    new CommentRangeStart(0),
    new TextRun({ text: "chairs", bold: true }),
    new CommentRangeEnd(0),
    new TextRun({ children: [new CommentReference(0)] }),
    new ImageRun({ type: "png", data: Buffer.from("\x89PNG"), transformation: { width: 9, height: 9 } }),
  ];
  // The heading level is what comes out as "# Offer" when the file is read.
  const blocks = [
    new Paragraph({ heading: HeadingLevel.HEADING_1, children: [new TextRun("Offer")] }),
    new Paragraph({ children: chairs }),
  ];
  // The date is the zero of Unix time, hence the 1970-01-01 in the expected line.
  const comments = { children: [{ id: 0, author: "Ann", date: new Date(0), children }] };
  return Packer.toBuffer(new Document({ comments, sections: [{ children: blocks }] }));
}

it("pictures of the folder come into the documents that an agent writes or brings in, and it hears which don't", async () => {
  const words: string[] = [];
  const script: Script = ({ messages }) => {
    const last = textOf(messages.at(-1)!.content);
    words.push(last);
    // Taken from the answer to the first step. In the first turn there is none yet, and the empty
    // id isn't used.
    const document_id = /document_id ([\w-]+)/.exec(words[1] ?? "")?.[1] ?? "";
    const steps: [string, Record<string, unknown>][] = [
      ["create_document", { title: "Sales", markdown: "![Red](red.svg)\n\n![Gone](gone.png)" }],
      ["edit_document", { document_id, append: "![Again](red.svg)" }],
      ["import_resource", { path: "report.md" }],
      ["export_resource", { id: document_id, path: "sales.html", format: "html" }],
    ];
    const [call, input] = steps[words.length - 1] ?? [];
    return call ? [{ call, input: input! }] : [{ text: "Done." }];
  };
  const red =
    '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><rect width="9" height="9"/></svg>';
  // There is no gone.png on purpose, so exactly one named picture can't be had.
  const files = { "red.svg": red, "report.md": "![Red](red.svg)" };
  const { test: engine, page, workingDir, approve } = await startWork(script, files);
  test = engine;
  await page.ask.startRun(test.request("Sales", { workingDir, spaceId: test.workspace.id }));
  // Each of the four steps writes something, so each waits for an approval.
  for (const count of [1, 2, 3, 4]) await approve(count);
  await page.ended();

  // A picture that is missing doesn't stop the document from being made; the agent is only told
  // its name.
  expect(words[1]).toContain("missing in it, as they can't be read: gone.png.");
  expect(words[2]).not.toContain("missing");
  expect(words[3]).toMatch(/^Created "report"/);
  expect(words[3]).not.toContain("missing");
  const written = readFileSync(join(workingDir, "sales.html"), "utf8");
  // Two pictures: the one from creation and the one appended later. The 99 characters after the
  // prefix make sure that the data itself is in the file and not just an empty address.
  expect(written.match(/<img[^>]*src="data:image\/svg\+xml;base64,[^"]{99}/g)).toHaveLength(2);
});
