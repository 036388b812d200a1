/*
 * Lets two people work on one table at random and checks that the window of one of them ends up
 * equal to what the server holds. Ann acts through a window's table session, Bob through plain
 * requests, and both draw their steps from one seeded dice. The steps overlap on purpose and may
 * fail; only the end state counts. It is compared twice: after the random steps, and again after
 * Ann's session has undone all it can.
 */
import "fake-indexeddb/auto";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { RECORD, TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { eventually } from "../../tests/eventually.ts";
import { TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { openTestWindow } from "../../tests/testWindow.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";
import { createDice, createTableClient, plainCells } from "./testing.ts";

/** People who don't wait for each other, on lines that break: in the end the window shows what is stored. */

vi.mock("#src/realtime/collab/constants.ts", async (original) =>
  (await import("../../tests/quickCollab.ts")).quickCollab(original),
);

let backend: TestBackend;
let window: ReturnType<typeof openTestWindow>;
beforeAll(async () => {
  backend = await startTestBackend();
  window = openTestWindow(backend, "table");
});
afterAll(() => backend.close());

test.each([1, 2, 3])(
  "whatever two people do at once, the window ends with what is stored (%i)",
  async (seed) => {
    // Refused edits and cut lines are part of the run, so these three console levels are silenced.
    for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
    // The seed fixes the order of rolls, not the timing: answers arrive when they arrive, and what
    // a roll picks from depends on the rows and fields shown by then.
    const roll = createDice(seed);
    const any = <Item>(items: readonly Item[]): Item => items[roll(items.length)]!;
    const team = await backend.createTeam();
    const [ann, bob] = [team.owner, await team.add("editor")];
    const client = createTableClient(backend, team.id);
    const table = await client.createTable(bob);
    await client.send(bob, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), {
      user_ids: [ann.id],
      permission: "editor",
    });
    const relationship = any(["OneOne", "OneMany", "ManyOne", "ManyMany"] as const);
    // The link field points back at its own table, so the ids the window shows also serve as link
    // targets.
    const options = { foreignTableId: table.id, relationship };
    await client.createField(bob, table, { name: "Link", field_type: "link", options });
    await client.createField(bob, table, { name: "Amount", field_type: "number" });
    const [title] = await client.fieldsOf(bob, table);
    await client.fill(bob, table, ...Array.from({ length: 8 }, (_, row) => ({ [title!.name]: `R${row}` })));

    await window.signIn(ann, team.id);
    const { runResetActions } = await import("#src/services/resets.ts");
    const { openTable } = await import("#src/tables/data/session.ts");
    const changes = await import("#src/tables/data/changes.ts");
    const fields = await import("#src/tables/data/fields.ts");
    const { session } = openTable(table.id);
    const { rows, store } = session.surface("pane");
    await eventually(() => expect(store.getState().status).toBe("ready"));

    // Rows that have no id to give are dropped, the rest keep the window's order, which `isEqual`
    // compares too.
    const shownIds = () => Array.from({ length: rows.count }, (_, row) => rows.idAt(row)!).filter(Boolean);
    const valueFor = ({ field_type }: TableField) => {
      if (roll(8) === 0) return null;
      if (field_type === "link") return [{ id: any(shownIds()), title: "" }];
      return field_type === "number" ? roll(100) : `words ${roll(1_000)}`;
    };
    const someCell = () => {
      const field = any(session.store.getState().fields);
      return { recordId: any(shownIds()), fieldId: field.id, value: valueFor(field) };
    };
    // Primary and link fields are left out, so no step removes or converts them. With no other
    // field left this gives undefined, which the callers test first. Test and use roll separately
    // and may name different fields.
    const another = () =>
      any(
        session.store
          .getState()
          .fields.filter(({ is_primary, field_type }) => !is_primary && field_type !== "link"),
      );
    // Each entry is a function, so its rolls and its look at the shown rows happen when the step
    // runs, not when the list is built.
    const works: (() => unknown)[] = [
      () => changes.editCells(session, [someCell()]),
      () => changes.editCells(session, [someCell(), someCell(), someCell()]),
      () => changes.createRecords(session, [{ id: newId(), fields: {} }], { anchorId: any(shownIds()) }),
      () => changes.removeRecords(session, [any(shownIds())]),
      () => changes.moveRecords(session, [any(shownIds())], { anchorId: any(shownIds()) }),
      () => session.undo(),
      () => session.redo(),
      () => fields.createField(session, { name: newId(), field_type: any(["text", "number"]) }),
      () => another() && fields.removeField(session, another().id),
      () => another() && fields.convertField(session, another().id, { target_type: "text" }),
      () => {
        // Bob takes record and field from what Ann's window shows, which may be behind the server,
        // so he can write to something already gone.
        const { recordId, fieldId, value } = someCell();
        const updates = [{ record_id: recordId, fields: { [fieldId]: value } }];
        return client.send(bob, "POST", RECORD.BULK_UPDATE, { updates });
      },
      () => client.send(bob, "POST", RECORD.BULK_DELETE, { record_ids: [any(shownIds())] }),
      async () => {
        const { data } = await client.send(bob, "GET", UNDO_REDO.TABLE_HISTORY(table.id));
        const { id } = any(data!.operations);
        await client.send(bob, "POST", TABLE_VERSION.RESTORE(table.id), { history_id: id });
      },
      () => window.cut(),
      () => window.kill(),
      () => window.mend(),
    ];

    const isEqual = async () => {
      // The line has to be mended first, as the last step may have left it cut. The reset actions
      // then run as after a reconnection, and the comparison is repeated until it holds or time
      // runs out.
      window.mend();
      await runResetActions("reconnected", "");
      await eventually(async () => {
        const { data } = await client.send(bob, "GET", RECORD.LIST(table.id));
        expect(shownIds().map((id) => [id, plainCells(session.records.get(id)?.fields)])).toEqual(
          data!.records.map((record) => [record.id, plainCells(record.fields)]),
        );
        expect(session.store.getState().fields).toEqual(await client.fieldsOf(bob, table));
      });
    };
    for (let step = 0; step < 60; step++) {
      // Without rows there is no id to draw for most steps, so the run ends early and is still
      // compared.
      if (shownIds().length === 0) break;
      // Not awaited, so the next step can start while this one is under way. The catch turns a
      // rejection into a plain value, else it would surface as unhandled.
      void Promise.resolve(any(works)()).catch(() => "refused, or without a connection");
      await new Promise((done) => setTimeout(done, any([0, 5, 30])));
    }
    await isEqual();
    // Undoes step by step until the session reports that nothing was done.
    while ((await session.undo()).done);
    await isEqual();
  },
  2 * TEST_TIMEOUT_MS,
);
