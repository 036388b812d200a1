import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import type { FormFileRecord, FormTableField } from "#protocol/api/form.ts";
import { FormFiller } from "./formFiller.tsx";
import type { FormSource } from "./formSource.ts";

test("a form waits for the files that are on their way, and takes them along", async () => {
  const user = userEvent.setup();
  const arriving = Promise.withResolvers<FormFileRecord>();
  const submit = vi.fn<FormSource["submit"]>(async () => ({ message: "", redirect_url: "" }) as never);
  const source: FormSource = {
    draftKey: "form",
    submit,
    upload: () => arriving.promise,
    people: async () => [],
    loadRecords: () => async () => ({ records: [], total: 0 }),
  };
  const field = { id: "files", name: "Files", field_type: "attachment", options: {} } as FormTableField;
  const meta = { title: "Form", config: {}, fields: [field], cover_url: null, logo_url: null };
  render(<FormFiller meta={meta} source={source} onGone={() => undefined} />);
  await user.upload(screen.getByLabelText("上传附件", { selector: "input" }), new File(["1"], "a.txt"));
  await user.click(screen.getByRole("button", { name: "提交" }));
  expect(submit).not.toHaveBeenCalled();

  const file = { file_id: "1", name: "a.txt", size: 1, mime_type: "text/plain" };
  arriving.resolve(file);
  await screen.findByText("a.txt");
  await user.click(screen.getByRole("button", { name: "提交" }));
  expect(submit).toHaveBeenCalledWith({ files: [expect.objectContaining(file)] });
});
