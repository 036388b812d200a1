/*
 * Drives FormFiller in a simulated page against a fake source, with uploads that finish only when
 * a test says so. open renders the form and hands back the spies together with the means to add a
 * field, take the fields away or let the file arrive. That makes the time between choosing a file
 * and having it a state in which a test can click. The later tests let submit reject with a
 * FormRefusal and look at where its message or the keyboard ends up.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import type { FormFileRecord, FormTableField } from "#protocol/api/form.ts";
import { FormFiller } from "./formFiller.tsx";
import { FormRefusal, type FormSource } from "./formSource.ts";

// The tests share the draft key "form", so without this a test could start with the draft that the
// one before it left behind.
afterEach(() => sessionStorage.clear());

/** A form that takes files, of which the next one comes when `arrive` says so. */
function open() {
  // One promise serves every call of upload, so a single arrive settles them all, with the same
  // record.
  const arriving = Promise.withResolvers<FormFileRecord>();
  const submit = vi.fn<FormSource["submit"]>(async () => ({ message: "", redirect_url: "" }) as never);
  const upload = vi.fn<FormSource["upload"]>(() => arriving.promise);
  const source: FormSource = {
    draftKey: "form",
    submit,
    upload,
    people: async () => [],
    loadRecords: () => async () => ({ records: [], total: 0 }),
  };
  const field = { id: "files", name: "Files", field_type: "attachment", options: {} } as FormTableField;
  const meta = { title: "Form", config: {}, fields: [field], cover_url: null, logo_url: null };
  const { rerender } = render(<FormFiller meta={meta} source={source} />);
  /** Puts one more field on the form, of which the page learns when it asks anew. */
  const add = (one: Partial<FormTableField>) => {
    const fields = [field, { field_type: "text", options: {}, ...one } as FormTableField];
    const renew = async () => rerender(<FormFiller meta={{ ...meta, fields }} source={source} />);
    // The page still shows the old meta here. The added field appears only once the form calls
    // renew, which it does after a refusal that names a field.
    rerender(<FormFiller meta={meta} source={source} renew={renew} />);
  };
  // With the same source and component the state survives the rerender, and with it the values of
  // fields that are gone.
  const take = () => rerender(<FormFiller meta={{ ...meta, fields: [] }} source={source} />);
  return { submit, upload, add, take, arrive: arriving.resolve };
}

const input = () => screen.getByLabelText("上传附件", { selector: "input" });
const file = { file_id: "1", name: "a.txt", size: 1, mime_type: "text/plain" };

test("a form waits for the files that are on their way, and takes them along", async () => {
  const user = userEvent.setup();
  const { submit, arrive } = open();
  await user.upload(input(), new File(["1"], "a.txt"));
  await user.click(screen.getByRole("button", { name: "提交" }));
  expect(submit).not.toHaveBeenCalled();

  arrive(file);
  await screen.findByText("a.txt");
  await user.click(screen.getByRole("button", { name: "提交" }));
  expect(submit).toHaveBeenCalledWith({ files: [expect.objectContaining(file)] });
});

test("whoever cancels while files are on their way has none of them on the form", async () => {
  const user = userEvent.setup();
  const { upload, arrive } = open();
  await user.upload(input(), [new File(["1"], "a.txt"), new File(["2"], "b.txt")]);
  await user.click(screen.getByRole("button", { name: "取消" }));
  arrive(file);
  await vi.waitFor(() => expect(screen.queryByRole("button", { name: "取消" })).toBeNull());
  // Two files were chosen, yet upload ran once: after the cancel the second one was never begun.
  expect(upload).toHaveBeenCalledOnce();
  expect(screen.queryByText("a.txt")).toBeNull();
});

test("what somebody has filled in stays when the form was closed meanwhile", async () => {
  const user = userEvent.setup();
  const { submit, arrive } = open();
  // The refusal carries no text of its own, so the sentence found below must come from the form.
  submit.mockRejectedValue(new FormRefusal("", { isGone: true }));
  await user.upload(input(), new File(["1"], "a.txt"));
  arrive(file);
  await screen.findByText("a.txt");
  await user.click(screen.getByRole("button", { name: "提交" }));
  await screen.findByText(/此表单已停止接收填写/);
  expect(screen.queryByText("a.txt")).not.toBeNull();
});

test("a field that the form has asked for since it was opened comes up with what is missing", async () => {
  const user = userEvent.setup();
  const { submit, add } = open();
  add({ id: "diet", name: "Diet" });
  submit.mockRejectedValue(new FormRefusal("Fill in “Diet”.", { fieldId: "diet" }));
  await user.click(screen.getByRole("button", { name: "提交" }));
  await screen.findByText("Fill in “Diet”.");
  await vi.waitFor(() => expect(screen.getByRole("textbox", { name: /Diet/ })).toBe(document.activeElement));
});

test("what is missing is said even where its field can't be shown", async () => {
  const user = userEvent.setup();
  const { submit } = open();
  // No renew is given and "diet" is no field of this page, so the message has no row and must show
  // up as the alert.
  submit.mockRejectedValue(new FormRefusal("Fill in “Diet”.", { fieldId: "diet" }));
  await user.click(screen.getByRole("button", { name: "提交" }));
  expect((await screen.findByRole("alert")).textContent).toBe("Fill in “Diet”.");
});

test("what somebody has filled in where the form no longer asks stays in sight, with a word about it", async () => {
  const user = userEvent.setup();
  const { arrive, take } = open();
  await user.upload(input(), new File(["1"], "a.txt"));
  arrive(file);
  await screen.findByText("a.txt");
  take();
  // textContent joins the three paragraphs without a gap: the field's name "Files", the value
  // "a.txt", then the notice.
  expect(screen.getByRole("status").textContent).toMatch(/^Filesa\.txt表单已不再询问此项/);
});
