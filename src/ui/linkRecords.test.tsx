/*
 * Drives the picker through its rendered dialog, with loaders that answer at once or when the test
 * says so, and reads the outcome from `onConfirm` or from the rows on screen. The last test calls
 * the text helpers directly. Together they pin down pick order, single choice and which search may
 * fill the list.
 */
import { fireEvent, render, screen, within } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import {
  compactCellText,
  formatLinkRecordLabel,
  LinkRecordPicker,
  type LoadRecords,
} from "./linkRecords.tsx";

beforeEach(() => {
  Element.prototype.scrollIntoView = vi.fn();
});

const record = (id: string) => ({ id, title: `Record ${id}` });

/**
 * The record "gone" starts out selected but comes from none of these loaders, so a confirmed list
 * that holds it shows that picks don't depend on loaded rows.
 */
function openPicker(loadRecords: LoadRecords, multiple = true) {
  const onConfirm = vi.fn();
  render(
    <LinkRecordPicker
      open
      onOpenChange={() => undefined}
      loadRecords={loadRecords}
      selected={[record("gone")]}
      multiple={multiple}
      onConfirm={onConfirm}
    />,
  );
  return onConfirm;
}

test("records are picked by row, box and keyboard, and keep their order", async () => {
  const onConfirm = openPicker(async () => ({ records: ["a", "b", "c"].map(record), total: 3 }));
  const row = await screen.findByRole("row", { name: /Record b/ });
  fireEvent.click(within(row).getByRole("checkbox"));
  expect(row.getAttribute("aria-selected")).toBe("true");
  const search = screen.getByRole("combobox");
  // The highlight starts at row 0, so two steps reach "c". The Enter with `isComposing` must not
  // count: it would pick "c", and the next Enter would take it off again.
  fireEvent.keyDown(search, { key: "ArrowDown" });
  fireEvent.keyDown(search, { key: "ArrowDown" });
  fireEvent.keyDown(search, { key: "Enter", isComposing: true });
  fireEvent.keyDown(search, { key: "Enter" });
  fireEvent.click(screen.getByRole("row", { name: /Record a/ }));
  fireEvent.click(screen.getByRole("button", { name: "确定" }));
  expect(onConfirm.mock.calls[0]![0].map((picked: { id: string }) => picked.id)).toEqual([
    "gone",
    "b",
    "c",
    "a",
  ]);
});

test("a field for one record replaces the one it has", async () => {
  // The first click replaces "gone" with "a", the second replaces "a" with "b".
  const onConfirm = openPicker(async () => ({ records: ["a", "b"].map(record), total: 2 }), false);
  fireEvent.click(await screen.findByRole("row", { name: /Record a/ }));
  fireEvent.click(screen.getByRole("row", { name: /Record b/ }));
  fireEvent.click(screen.getByRole("button", { name: "确定" }));
  expect(onConfirm).toHaveBeenCalledWith([record("b")]);
});

test("a slow answer to an earlier search does not replace the newer one's", async () => {
  const answers = new Map<string, (id: string) => void>();
  openPicker(
    ({ search }) =>
      new Promise((resolve) => answers.set(search, (id) => resolve({ records: [record(id)], total: 1 }))),
  );
  await vi.waitFor(() => expect(answers.has("")).toBe(true));
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "new" } });
  await vi.waitFor(() => expect(answers.has("new")).toBe(true));
  // The newer search is answered first and the older one after it. This loader ignores its abort
  // signal, so the late answer does arrive and has to be dropped by the hook.
  answers.get("new")!("new");
  answers.get("")!("old");
  expect(await screen.findByRole("row", { name: /Record new/ })).toBeTruthy();
  expect(screen.queryByRole("row", { name: /Record old/ })).toBeNull();
});

test("values and records read as one line of text", () => {
  expect(
    compactCellText([{ title: "A" }, null, ["x", 3], { name: "B" }, { file_name: "c.pdf" }, {}, false]),
  ).toBe("A, x, 3, B, c.pdf");
  expect(formatLinkRecordLabel("record-12ab", " Plan ", "unnamed")).toBe("Plan");
  expect(formatLinkRecordLabel("record-12ab", "", "unnamed")).toBe("unnamed #12ab");
});
