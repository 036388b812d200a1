/*
 * Reads a calendar longer than one page and checks which record counts its listeners get to see.
 */
import { expect, test, vi } from "vitest";
import { openTestTable } from "../testing.ts";

test("the first records of a full month show while the others come, and stay when it is read again", async () => {
  const { session, server } = openTestTable({
    records: 1_200,
    fields: [{}, { field_type: "date" }],
    view: { view_type: "calendar", config: { date_field: "f1" } },
  });
  const { calendar } = session.surface("pane");
  const counts: (number | undefined)[] = [];
  calendar.subscribe(() => counts.push(calendar.content?.ids.length));
  calendar.see("2000-01-01,2100-01-01");
  await vi.waitFor(() => expect(calendar.content?.ids.length).toBeGreaterThan(1_000));
  const { ids, total } = calendar.content!;
  expect(ids).toHaveLength(total);
  // The first page was shown alone before the others came.
  expect(counts).toContain(500);

  counts.length = 0;
  // This day lies outside the range, so one record leaves. The question's key stays the same,
  // which keeps partial answers from showing.
  server.editAsOther(ids[0]!, "f1", "1999-01-01");
  await vi.waitFor(() => expect(calendar.content?.total).toBe(total - 1));
  expect(counts).not.toContain(500);
});
