/*
 * Checks the two conversions that need no server: values of bitable fields into typed cells, and
 * flat blocks into a nested document. The first test runs a table of cases through look, settle
 * and cellOf in that order. The second draws one small set of blocks that holds a cycle, a merged
 * cell and a picture that isn't at hand.
 */
import { expect, it } from "vitest";
import { type BitableField, createColumn } from "./columns.ts";
import { documentOfBlocks, type FeishuBlock } from "./documentOfBlocks.ts";

const ZONE = "Asia/Shanghai";
/** Two moments in Shanghai: the first hour of 2027, and half past eight that day. */
const [MIDNIGHT, MORNING] = [Date.UTC(2026, 11, 31, 16), Date.UTC(2027, 0, 1, 0, 30)];

// A row holds its label, the field, the raw values, the expected type and the expected cells, one
// for each value.
it.each<[string, Omit<BitableField, "field_name">, unknown[], string, unknown[]]>([
  ["plain days", { type: 5 }, [MIDNIGHT], "date", ["2027-01-01"]],
  ["moments", { type: 5 }, [MIDNIGHT, MORNING], "date", ["2027-01-01", "2027-01-01T00:30:00.000Z"]],
  ["moments as titles", { type: 5, is_primary: true }, [MORNING], "text", ["2027-01-01 08:30"]],
  ["progress", { type: 2, ui_type: "Progress" }, [0.5], "percent", [0.5]],
  ["choices", { type: 4 }, [["A", "B"], null], "multi_select", [["A", "B"], null]],
  ["people", { type: 11 }, [[{ name: "Ada" }, { name: "Ben" }]], "text", ["Ada, Ben"]],
  ["pieces of a text", { type: 1 }, [[{ text: "a" }, { text: "b" }]], "text", ["ab"]],
  ["a formula over numbers", { type: 20 }, [{ type: 2, value: [7] }], "number", [7]],
  [
    "numbers of which one is a word",
    { type: 20 },
    [
      { type: 2, value: [7] },
      { type: 1, value: "?" },
    ],
    "text",
    [7, "?"],
  ],
  ["a place", { type: 22 }, [{ full_address: "Hangzhou", location: "1,2" }], "text", ["Hangzhou"]],
  ["links without words", { type: 15 }, [{ link: "https://a.example" }], "url", ["https://a.example"]],
])("brings %s", (_, field, values, type, cells) => {
  const column = createColumn({ field_name: "F", ...field }, ZONE);
  // The key F has to match the field_name given above, since cells are found by it.
  const records = values.map((value, index) => ({ record_id: String(index), fields: { F: value } }));
  column.look(records);
  const settled = column.settle();
  expect(settled.field_type).toBe(type);
  expect(records.map(settled.cellOf)).toEqual(cells);
});

it("draws lists in lists and merged cells, and ends where blocks name each other", () => {
  const text = (content: string) => ({ elements: [{ text_run: { content } }] });
  const blocks: FeishuBlock[] = [
    { block_id: "page", block_type: 1, children: ["a", "c", "t", "x"] },
    { block_id: "a", block_type: 12, bullet: text("a"), children: ["b"] },
    { block_id: "b", block_type: 13, ordered: text("b"), children: ["a"] },
    { block_id: "c", block_type: 12, bullet: text("c") },
    {
      block_id: "t",
      block_type: 31,
      children: ["1", "2", "3", "4"],
      table: {
        cells: ["1", "2", "3", "4"],
        property: { column_size: 2, merge_info: [{ row_span: 1, col_span: 2 }, null, null, null] },
      },
    },
    ...["1", "2", "3", "4"].map((block_id) => ({ block_id, block_type: 32 })),
    { block_id: "x", block_type: 27, image: { token: "lost" } },
  ];
  // With all maps empty, the picture "lost" can only become a note.
  const nothing = { pictures: new Map(), sheets: new Map(), tables: new Map() };
  const { content = [] } = documentOfBlocks(blocks, { ...nothing, note: (what) => `no ${what}` });
  // Blocks "a" and "c" are neighbours of one kind and share a single list.
  expect(content.map(({ type }) => type)).toEqual(["bulletList", "table", "paragraph"]);
  const [first, second] = content[0]!.content!;
  // "b" sits inside "a" and names "a" again; that second mention is dropped, which ends the cycle.
  expect(first!.content!.map(({ type }) => type)).toEqual(["paragraph", "orderedList"]);
  expect(second!.content).toHaveLength(1);
  // The first cell spans both columns, so cell "2" is covered and the first row keeps one cell.
  expect(content[1]!.content!.map((row) => row.content!.length)).toEqual([1, 2]);
  expect(content[2]!.content![0]!.text).toBe("no picture");
});
