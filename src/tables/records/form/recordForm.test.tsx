/*
 * Checks the form hook through a small harness: which value a field shows, where errors stand and
 * what `submit` receives. Edits lie over the stored record until a save checks them, turns typed
 * text into cell values and sends them with the value they began from. Each test opens a form of
 * its own.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { Cells, TableField } from "#protocol/tables/model.ts";
import { useRecordForm, type RecordFormOptions } from "./recordForm.ts";

const field = (id: string, field_type: TableField["field_type"], rest: Partial<TableField> = {}) =>
  ({ id, name: id, field_type, options: {}, validation_rules: null, ...rest }) as TableField;

const fields = [
  field("title", "text", { validation_rules: { min_length: 3 } }),
  field("share", "percent"),
  field("notes", "long_text"),
];

/**
 * `options` come last and so replace the defaults, such as the stored record. `form` is a function
 * because a render replaces `result.current`, and a kept result would show old state.
 */
function open(options: Partial<RecordFormOptions> = {}) {
  const submit = vi.fn<RecordFormOptions["submit"]>(() => Promise.resolve());
  const stored: Cells = { title: "Boats", share: 0.5 };
  const props = { fields, stored, submit, ...options };
  const { result, rerender } = renderHook((now: RecordFormOptions) => useRecordForm(now), {
    initialProps: props,
  });
  const save = () => act(() => result.current.save());
  const type = (id: string, value: unknown) => act(() => result.current.change(id, value));
  return {
    form: () => result.current,
    submit,
    save,
    type,
    // Plays the part of somebody else's change: new stored cells arrive while the edits stay open.
    show: (next: Cells) => rerender({ ...props, stored: next }),
  };
}

test("only what was changed is sent, with what the person began from, while others' words show beside it", async () => {
  const { form, submit, save, type, show } = open();
  // Typing starts at a stored 0.5, and that stays the `base` although 0.7 arrives before the save.
  // The untouched title follows the stored record and isn't sent.
  type("share", "60");
  show({ title: "Ships", share: 0.7 });
  expect([form().valueOf("title"), form().valueOf("share")]).toEqual(["Ships", "60"]);
  expect(await save()).toBe(true);
  expect(submit).toHaveBeenCalledWith([{ fieldId: "share", value: 0.6, base: 0.5 }]);
  expect(form().isChanged).toBe(false);
});

test("nothing goes out as long as a field can't be what it says", async () => {
  const { form, submit, save, type } = open();
  // Two characters where `min_length` asks for 3, and below it a percentage that isn't a number.
  type("title", "Bo");
  type("share", "half");
  expect(await save()).toBe(false);
  expect([form().errorOf("title"), form().errorOf("share")]).toEqual([
    expect.any(String),
    expect.any(String),
  ]);
  // A corrected field loses its error at once, without another save.
  type("title", "Boat");
  expect(form().errorOf("title")).toBeUndefined();
  expect(submit).not.toHaveBeenCalled();
});

test("a refusal stands at each changed field, and two presses try again once", async () => {
  // The second attempt hangs on this promise, so that both presses fall into the same save.
  const answer = Promise.withResolvers<void>();
  const submit = vi
    .fn()
    .mockRejectedValueOnce(new Error("The table is full"))
    .mockReturnValue(answer.promise);
  const { form, save, type } = open({ submit });
  type("notes", "Enough");
  expect(await save()).toBe(false);
  expect([form().errorOf("notes"), form().isRefused("notes"), form().errorOf("title")]).toEqual([
    "The table is full",
    true,
    undefined,
  ]);
  // The two calls to `submit` are the refused one and a single retry, whose result both presses
  // get. The slice cuts off the undefined that `answer.resolve()` adds.
  const both = act(() => Promise.all([form().save(), form().save(), answer.resolve()]));
  expect((await both).slice(0, 2)).toEqual([true, true]);
  expect(submit).toHaveBeenCalledTimes(2);
  expect(form().errorOf("notes")).toBeUndefined();
});

test("a new record keeps what was emptied, or the default would come back", async () => {
  // Nothing is stored yet, so the initial values count as changes with a `base` of null. The
  // emptied share has to go out as null, not be left out.
  const { submit, save, type } = open({ stored: {}, initial: { title: "Untitled", share: 0.5 } });
  type("share", "");
  expect(await save()).toBe(true);
  expect(submit).toHaveBeenCalledWith([
    { fieldId: "title", value: "Untitled", base: null },
    { fieldId: "share", value: null, base: null },
  ]);
});

test("whatever is typed while a file is on its way, or while it is saved, stays", async () => {
  const answer = Promise.withResolvers<void>();
  const submit = vi
    .fn<RecordFormOptions["submit"]>()
    .mockReturnValueOnce(answer.promise)
    .mockResolvedValue(0);
  const { form, save, type } = open({ submit });
  // Taken before the title is typed, so this `change` belongs to an earlier render. Calling it
  // afterwards must not lose the title.
  const { change } = form();
  type("title", "Ships");
  act(() => change("share", "70"));
  const saving = act(() => form().save());
  type("title", "Ships and sails");
  answer.resolve();
  // The save went through, but false says that something newer is still unsaved.
  expect(await saving).toBe(false);
  expect([form().isChanged, form().valueOf("title"), await save()]).toEqual([true, "Ships and sails", true]);
  // The second save starts from "Ships", which the first one sent, although the `stored` prop
  // still says "Boats". The share hasn't changed since and isn't sent again.
  expect(submit.mock.calls).toEqual([
    [
      [
        { fieldId: "title", value: "Ships", base: "Boats" },
        { fieldId: "share", value: 0.7, base: 0.5 },
      ],
    ],
    [[{ fieldId: "title", value: "Ships and sails", base: "Ships" }]],
  ]);
});
