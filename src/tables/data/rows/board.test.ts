/*
 * Tests the board of a kanban view against a test server: how much of each column is loaded, how a
 * moved card behaves before and after the server answers, and what happens when the view changes
 * its type. Each test opens its own session, and waits wherever the board catches up later.
 */
import { expect, test, vi } from "vitest";
import { createRecords, editCells, moveRecords, removeRecords } from "../changes.ts";
import { openTestTable } from "../testing.ts";
import { changeView } from "../views.ts";

async function openBoard(records = 500) {
  const { session, server } = openTestTable({
    records,
    fields: [{}, { field_type: "single_select" }],
    view: { view_type: "kanban", config: { group_by_field: "f1" } },
  });
  const { board } = session.surface("pane");
  await vi.waitFor(() => expect(board.columns).toBeDefined());
  // Looks the column up anew at each call, so that a repeated check sees the present state and not
  // an old column.
  const column = (value: string | null) => board.columns!.find((one) => one.value === value)!;
  return { session, server, board, column };
}

test("a board reads a slice of each column, more of one when asked, and keeps that when others write", async () => {
  const { server, board, column } = await openBoard();
  const { count, ids, key } = column("Waiting");
  expect(count).toBeGreaterThan(60);
  expect(ids).toHaveLength(50);
  board.more(key);
  await vi.waitFor(() => expect(column("Waiting").ids.length).toBe(Math.min(count, 100)));
  expect(column("Lost").ids).toHaveLength(50);

  // The last card of the longer slice. If the column were read again with just its first 50,
  // another card would stand last.
  const last = column("Waiting").ids.at(-1)!;
  server.editAsOther(column("Lost").ids[0]!, "f1", "客户");
  await vi.waitFor(() => expect(column("Waiting").ids.at(-1)).toBe(last));
});

test("a carried card stands where it was put at once, and there it stays when the answer has come", async () => {
  const { session, board, column } = await openBoard();
  const [card, other] = [column("Lost").ids[3]!, column("客户").ids[7]!];
  const before = [column("Lost").count, column("客户").count];
  // Both changes start without being awaited, so the checks that follow can see the card in its
  // new place before the answers are awaited.
  const changes = [
    editCells(session, [{ recordId: card, fieldId: "f1", value: "客户", base: "Lost" }], "step"),
    moveRecords(session, [card], { anchorId: other, position: "before" }, "step"),
  ];
  const place = () => {
    const { ids } = column("客户");
    return ids.indexOf(other) - ids.indexOf(card);
  };
  // A difference of 1 means that the card stands directly before the other one.
  await vi.waitFor(() => expect(place()).toBe(1));
  expect([column("Lost").count, column("客户").count]).toEqual([before[0]! - 1, before[1]! + 1]);

  await Promise.all(changes);
  const { version } = session.store.getState();
  // Waits until the board has reached the version of the store; only then does the next check tell
  // that the answer left the card in place.
  await vi.waitFor(() => expect((board as unknown as { version: number }).version).toBe(version));
  expect(place()).toBe(1);

  await createRecords(session, [{ id: "new", fields: { f0: "New", f1: "Lost" } }]);
  // The carried card took one away from this column and the new record adds one, which leads back
  // to the first count.
  expect(column("Lost").count).toBe(before[0]);
  await removeRecords(session, [card]);
  await vi.waitFor(() => expect(column("客户").ids).not.toContain(card));
});

test("a table's view becomes a board and a grid again", async () => {
  const { session, board } = await openBoard(10);
  const { rows } = session.surface("pane");
  await changeView(session, session.store.getState().views[0]!.id, () => ({ view_type: "grid" }));
  await vi.waitFor(() => expect(rows.count).toBe(10));
  expect(board.columns).toBeUndefined();
});
