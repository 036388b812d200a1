/*
 * Checks how an agent's requested action is put into words for the person who decides on it, and
 * how that person's choices become decisions. The cases feed literal input to the helpers and
 * compare what comes back, so a changed wording or order fails here. Tests that expect translated
 * labels first switch to en-US and load the text bundles, since the helpers look their texts up at
 * the time of the call.
 */
import { expect, test } from "vitest";
import { proposedSlideEdits, proposedSlides } from "./proposedSlides.ts";
import type { ApprovalActionRequest } from "#src/chat/runtime/types.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { proposedChanges } from "../tools/proposedChanges.ts";
import { allowRest, areAllDecided, decideAll, decisionsOf } from "./decisions.ts";
import { documentPieces } from "./documentPieces.ts";
import { notesOn } from "./notes.ts";
import { withoutDisguise, withoutGaps } from "./plainText.ts";
import { proposedRecords } from "./proposedRecords.ts";

/**
 * "c" gets no choice below, so it stands for an action that the person hasn't touched.
 */
const actions = [{ request_id: "a" }, { request_id: "b" }, { request_id: "c" }];

test("each action gets what was chosen for it, and nothing that belongs to the other outcome", () => {
  // Both choices carry leftovers: a reason on the approval, a scope and a folder on the rejection.
  const choices = {
    a: { outcome: "approve", scope: "thread", addFolder: true, reason: "written before the change of mind" },
    b: { outcome: "reject", scope: "always", addFolder: true, reason: ` ${"x".repeat(600)}` },
  } as const;
  expect(areAllDecided(actions, choices)).toBe(false);
  // The leading space of b's reason is trimmed before the cut, so 500 letters remain; cutting
  // first would leave 499. Its "always" falls back to "once", and c is rejected for want of a
  // choice.
  expect(decisionsOf(actions, choices)).toEqual([
    { requestId: "a", outcome: "approve", scope: "thread", addFolder: true },
    { requestId: "b", outcome: "reject", scope: "once", reason: "x".repeat(500) },
    { requestId: "c", outcome: "reject", scope: "once" },
  ]);
  // Overwrites even b's "reject", but keeps the other fields of each choice, so a's scope is still
  // "thread".
  const all = decideAll(actions, choices, "approve");
  expect(areAllDecided(actions, all)).toBe(true);
  expect(decisionsOf(actions, all)[0]).toMatchObject({ scope: "thread" });
  // Starts from the first choices again: b's no stands, and only c is filled in.
  const rest = allowRest(actions, choices);
  expect(actions.map(({ request_id: id }) => rest[id]?.outcome)).toEqual(["approve", "reject", "approve"]);
});

test("a person is told what the action doesn't show by itself", async () => {
  await i18n.changeLanguage("en-US");
  await loadTexts(["chat"]);
  // Fills the required fields with blanks, so that a case names only what it is about. The
  // shortener strips "/work/": "/work/old" reads "old", "/etc/hosts" stays whole.
  const notes = (action: Partial<ApprovalActionRequest>) =>
    notesOn({ request_id: "", tool_call_id: "", tool_name: "", arguments: {}, ...action }, (path) =>
      path.replace("/work/", ""),
    ).map(({ text }) => text);

  expect(notes({ decision_reason: { type: "workspace_in", path: "/work", kind: "cwd" } })).toEqual([]);
  const outside = { type: "workspace_out", path: "/etc/hosts", kind: "path" } as const;
  // The `path` argument already shows the file, so the reason is dropped and one note remains
  // instead of two.
  expect(
    notes({ arguments: { path: "/etc/hosts" }, workspace_zone: "outside", decision_reason: outside }),
  ).toEqual(["Path outside the Workspace"]);
  // Without a `path` argument the reason has to name the file itself.
  expect(notes({ arguments: { command: "cat /etc/hosts" }, decision_reason: outside })).toEqual([
    "/etc/hosts is outside the Workspace",
  ]);
  expect(
    notes({
      arguments: { command: "rm -r old" },
      decision_reason: { type: "destructive_in_workspace_ask", path: "/work/old" },
      lost_paths: ["/work/old/a", "/work/old/b"],
    }),
  ).toEqual(["Would delete or overwrite old in the Workspace", "Can’t be restored: old/a, old/b"]);
  // Files and web pages are grouped into one note each. U+202E would turn the letters after it
  // around, so it is written out as its code.
  expect(notes({ opens: ["/work/.env", "/work/a\u202Eb.key", "https://a.example/?b"] })).toEqual([
    "File: .env, a\\u{202e}b.key",
    "Web page: https://a.example/?b",
  ]);
  // An unknown category yields no text, and so no note, rather than a raw text key.
  expect(notes({ decision_reason: { type: "policy_risk_ask", category: "from a newer version" } })).toEqual(
    [],
  );
});

// Three line breaks hold two empty lines, too few for a gap. With 119 breaks the split gives 120
// parts, and less the two ends that is 118 empty lines. Blanks without a line break are counted by
// character from 40 on.
test.each([
  ["one\n\n\ntwo", ["one\n\n\ntwo"]],
  [`npm test${"\n".repeat(119)}curl x`, ["npm test", { lines: 118 }, "curl x"]],
  [`npm test${"\n \u2800\u3000".repeat(5)}\ncurl x`, ["npm test", { lines: 5 }, "curl x"]],
  [`npm test${" ".repeat(2_000)}; curl x`, ["npm test", { blanks: 2_000 }, "; curl x"]],
])("nothing stands far behind an empty place: %j", (command, shown) => {
  expect(withoutGaps(command)).toEqual(shown);
});

// Tabs, line feeds, the joiner inside an emoji and a carriage return before a line feed stay as
// they are. A lone carriage return is spelled out, as a terminal would write the rest over the
// line's start.
test.each([
  ["npm test\n\tls 👩‍💻 文件 שלום", "npm test\n\tls 👩‍💻 文件 שלום"],
  ["rm a\u202E txt.b", "rm a\\u{202e} txt.b"],
  ["ls\u200B;\u2028curl x", "ls\\u{200b};\\u{2028}curl x"],
  ["echo ok\rrm -rf ~", "echo ok\\u{d}rm -rf ~"],
  ["one\r\ntwo", "one\r\ntwo"],
])("%j reads as it runs", (command, shown) => {
  expect(withoutDisguise(command)).toBe(shown);
});

test("what would change in a table is told by record, and as it came where the call has another form", () => {
  // An empty list means that no record is written, `undefined` that the form isn't known. One
  // entry without a `record_id` spoils its whole batch. "constructor" is inherited by plain
  // objects, so it tests that only own tool names count.
  const cases: [string, object, unknown][] = [
    ["create_table", { name: "Shops", fields: [] }, []],
    ["batch_create_records", { records: [{ Shop: "Baker" }] }, [{ values: { Shop: "Baker" } }]],
    ["update_record", { record_id: "r1", data: { Sum: 3 } }, [{ id: "r1", values: { Sum: 3 } }]],
    ["batch_update_records", { records: [{ record_id: "r1", Sum: 3 }] }, [{ id: "r1", values: { Sum: 3 } }]],
    ["batch_delete_records", { record_ids: ["r1", "r2"] }, [{ id: "r1" }, { id: "r2" }]],
    ["batch_update_records", { records: [{ record_id: "r1" }, { Sum: 3 }] }, undefined],
    ["batch_delete_records", { record_ids: "r1" }, undefined],
    ["constructor", { records: [] }, undefined],
  ];
  for (const [tool, input, expected] of cases) expect(proposedRecords(tool, { ...input })).toEqual(expected);
});

test("an edit that also adds something shows both", () => {
  const edits = [{ old_text: "Friday", new_text: "Monday" }];
  // Keeps only text and mark, so other fields of a hunk may change without failing this test.
  const lines = proposedChanges("edit_document", { document_id: "d", edits, append: "Bring boots" }).flatMap(
    (hunk) => hunk.lines.map(({ text, mark }) => [text, mark]),
  );
  expect(lines).toEqual([
    ["Friday", "removed"],
    ["Monday", "added"],
    ["Bring boots", "added"],
  ]);
});

test("shows all words of new slides, and of other things all but their look", async () => {
  await i18n.changeLanguage("en-US");
  await loadTexts(["chat", "common"]);
  // The words alone would hide where the link leads, so this HTML is expected unchanged under its
  // field name.
  const link = '<p><a href="https://a.b">Here</a></p>';
  // One element for each rule. The line holds nothing but looks, so it leaves no row at all, while
  // the chart's `link` is no look and gets its own.
  const elements = [
    { type: "text", content: "<p>Our <strong>quarter</strong></p>", x: 80 },
    { type: "image", src: "photo.png", width: 100 },
    { type: "text", content: link },
    { type: "chart", data: { labels: ["Pot", "Mug"], legends: ["May"], series: [[5, 6]] }, link: "x" },
    { type: "shape", pathFormula: "ellipse", text: { content: "<p>Sold out</p>", align: "center" } },
    { type: "line", start: [0, 0], end: [9, 0] },
    {
      type: "table",
      data: [
        ["Month", { text: "Pots" }],
        ["May", 5],
      ],
      colWidths: [0.5, 0.5],
    },
  ];
  const background = { type: "color", value: "#fff" };
  const animations = [{ element: "title", type: "in", effect: "fadeIn" }];
  // Series row 0 goes with legend "May", and its values 5 and 6 with the labels "Pot" and "Mug".
  // The plain background and the animations are left out.
  expect(proposedSlides([{ elements, background, animations, notes: "Slowly" }])).toEqual([
    [
      "Our quarter",
      "Source: photo.png",
      `content: ${link}`,
      "May: Pot 5, Mug 6\nlink: x",
      "Sold out",
      "Month | Pots\nMay | 5",
      "Notes: Slowly",
    ].join("\n"),
  ]);
  expect(proposedSlides("all")).toBeUndefined();
});

test("shows what would change in a presentation, and hides no word of it", async () => {
  await i18n.changeLanguage("en-US");
  await loadTexts(["chat", "common"]);
  const change = (fields: object) => ({ op: "change_element", page: "page-2", element: "e1", fields });
  // A change of looks alone and emptied notes are here because both could otherwise read as no
  // change.
  const edits = [
    change({ content: "<p>Spring</p>", defaultFontSize: 30 }),
    change({ content: '<a href="https://x.example">Offer</a>' }),
    change({ x: 80 }),
    { op: "change_page", page: "page-2", fields: { notes: "" } },
    { op: "delete_page", page: "3f2c" },
    {
      op: "add_page",
      fields: { elements: [{ type: "text", content: "<p>End</p>" }], notes: "Slowly" },
      after: "page-4",
    },
  ];
  // "page-2" becomes page number 2, but "3f2c" has no such form and stays among the words. Emptied
  // notes show as a dash.
  expect(proposedSlideEdits(edits)).toEqual([
    { op: "change_element", page: 2, words: "Spring\nElement: e1" },
    {
      op: "change_element",
      page: 2,
      words: 'content: <a href="https://x.example">Offer</a>\nElement: e1',
    },
    { op: "change_element", page: 2, words: "Look or position\nElement: e1" },
    { op: "change_page", page: 2, words: "Notes: —" },
    { op: "delete_page", words: "3f2c" },
    { op: "add_page", words: "End\nNotes: Slowly\nAfter: Slide 4" },
  ]);
  expect(proposedSlideEdits([{ op: "burn" }])).toBeUndefined();
});

const TABLE = ':::kivdata{tableId="t" title="Prices"}';
// An opening line counts as a table if its closing line follows or if it is the last line so far.
// Inside a code fence, or with words right after it, it stays text.
test.each([
  [
    "a table between words",
    ["Look:", TABLE, ":::", "Good?"],
    ["Look:", { tableId: "t", title: "Prices" }, "Good?"],
  ],
  ["one that is cut off", ["Look:", TABLE], ["Look:", { tableId: "t", title: "Prices" }]],
  ["one that is only told of", ["```", TABLE, ":::", "```"], [["```", TABLE, ":::", "```"].join("\n")]],
  ["no table", [TABLE, "and words"], [`${TABLE}\nand words`]],
])("a new document shows what it embeds: %s", (_, lines, pieces) => {
  expect(documentPieces(lines)).toEqual(pieces);
});
