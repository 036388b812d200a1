/*
 * Drives the dialog through its rendered fields and buttons and checks that one submission runs at
 * a time, that closing waits for it, and that each opening starts afresh. Fields are found by
 * their Chinese placeholders, so the tests depend on the kit's texts being in that language.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { CreateOrganizationDialog } from "./createOrganizationDialog.tsx";

const nameField = () => screen.getByPlaceholderText<HTMLInputElement>(/产品研发部/);
const descriptionField = () => screen.getByPlaceholderText(/可选/);

test("sends the trimmed texts once, however often the button is pressed", async () => {
  let finish = () => {};
  // Stays pending until finish() is called, which keeps the dialog busy for the checks in between.
  const onSubmit = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  const onClose = vi.fn();
  render(<CreateOrganizationDialog isOpen onClose={onClose} onSubmit={onSubmit} />);
  fireEvent.change(nameField(), { target: { value: "  Norvane " } });
  fireEvent.change(descriptionField(), { target: { value: "   " } });
  const form = nameField().form!;
  // Submitted on the form itself, so a disabled button can't be what stops the second one.
  fireEvent.submit(form);
  fireEvent.submit(form);
  expect(onSubmit.mock.calls).toEqual([[{ name: "Norvane", description: undefined }]]);

  fireEvent.keyDown(document.activeElement!, { key: "Escape" });
  fireEvent.click(screen.getByRole("button", { name: "关闭" }));
  expect(onClose).not.toHaveBeenCalled();
  finish();
  // The busy state ends only after the awaited promise has settled, hence the wait.
  await vi.waitFor(() => expect(nameField().readOnly).toBe(false));
  fireEvent.click(screen.getByRole("button", { name: "取消" }));
  expect(onClose).toHaveBeenCalledOnce();
});

test("Enter on blanks asks for a name; the caller's error wins; a new opening is empty", () => {
  const dialog = (isOpen: boolean, error?: string) => (
    <CreateOrganizationDialog isOpen={isOpen} error={error} onClose={vi.fn()} onSubmit={vi.fn()} />
  );
  const { rerender } = render(dialog(true));
  fireEvent.change(nameField(), { target: { value: "  " } });
  // Blanks leave the create button disabled, so the message has to come from the key handler.
  fireEvent.keyDown(nameField(), { key: "Enter" });
  expect(screen.getByRole("alert").textContent).toBe("请输入组织名称");
  rerender(dialog(true, "已存在同名组织"));
  expect(screen.getByRole("alert").textContent).toBe("已存在同名组织");
  rerender(dialog(false));
  rerender(dialog(true));
  expect(nameField().value).toBe("");
  expect(screen.queryByRole("alert")).toBeNull();
});
