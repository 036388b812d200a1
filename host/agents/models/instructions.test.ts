import { expect, it } from "vitest";
import type { RunRef } from "../contracts.ts";
import { contextFor } from "./instructions.ts";

it("an agent is told which tab its person has in front, and by what its tools find that", () => {
  const run = { options: { spaceName: "Shop" } } as Pick<RunRef, "options">;
  const place = {
    userTimeZone: "Europe/Berlin",
    current_space_id: "w",
    current_app_type: "kivdata",
    current_table_id: "t1",
    current_table_title: "Orders",
    current_view_id: null,
    open_tabs: [{ id: "/a/notes.md", is_unsaved: true }, { id: "t1", title: "Orders", is_active: true }, "?"],
  };
  expect(contextFor(run, place, new Date("2027-01-02T12:00Z")).split("\n").slice(1, -1)).toEqual([
    "Time: 2027-01-02 13:00 (Europe/Berlin)",
    "Workspace: Shop",
    "Open tabs: /a/notes.md, Orders",
    "The tab in front: Orders, current_table_id: t1",
    "With changes that the person has not saved, and that its file therefore lacks: /a/notes.md",
  ]);
  expect(contextFor(run, { ...place, open_tabs: [] })).not.toContain("Orders");
  // whoever writes from another device looks at what stands there
  const appContext = { open_tabs: [{ id: "b", title: "README.md", is_active: true }] };
  const fromElsewhere = { options: { isFromElsewhere: true, appContext } } as unknown as typeof run;
  expect(contextFor(fromElsewhere, place)).toMatch(/^(?!.*Orders).*README\.md/s);
});
