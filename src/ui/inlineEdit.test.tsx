import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useInlineEdit } from "./inlineEdit.tsx";

function setUp(save: (value: string, id?: string) => unknown, retainEmptyOnBlur = false) {
  let edit!: ReturnType<typeof useInlineEdit>;
  function Name() {
    edit = useInlineEdit();
    return edit.isActive ? <input {...edit.getInputProps(save, { retainEmptyOnBlur })} /> : <p>idle</p>;
  }
  render(<Name />);
  const type = (value: string) => {
    const input = screen.getByRole("textbox");
    input.focus();
    fireEvent.change(input, { target: { value } });
    return input;
  };
  return { edit: () => edit, type };
}

test("Enter saves the trimmed text once, except the Enter of an input method", async () => {
  const save = vi.fn();
  const { edit, type } = setUp(save);
  await vi.waitFor(() => edit().start("old", "7"));
  const input = await vi.waitFor(() => type("  名称 "));
  fireEvent.keyDown(input, { key: "Enter", isComposing: true });
  expect(save).not.toHaveBeenCalled();
  // or the key would press the name to which the focus goes back, and begin anew
  expect(fireEvent.keyDown(input, { key: "Enter" })).toBe(false);
  expect(await edit().commit(save)).toBe(false);
  expect(save.mock.calls).toEqual([["名称", "7", undefined]]);
  expect(screen.getByText("idle")).toBeTruthy();
});

test("Escape drops the edit; blanks close it unsaved or keep it open when asked to", async () => {
  const save = vi.fn();
  const { edit, type } = setUp(save, true);
  edit().start("old");
  fireEvent.keyDown(await vi.waitFor(() => type("new")), { key: "Escape" });
  expect(screen.getByText("idle")).toBeTruthy();

  edit().start();
  fireEvent.blur(await vi.waitFor(() => type("  ")));
  expect(edit().isActive).toBe(true);
  expect(await edit().commit(save)).toBe(false);
  expect(save).not.toHaveBeenCalled();
});

test("a failed save answers false and leaves no edit open, and what was typed is there for the next one", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { edit } = setUp(() => undefined);
  const fail = async () => {
    edit().start("name", "7");
    edit().setValue("better name");
    expect(await edit().commit(() => Promise.reject(new Error("offline")))).toBe(false);
    await vi.waitFor(() => expect(edit().state).toBeNull());
  };
  const begin = async (name: string, id: string) => {
    await fail();
    edit().start(name, id);
    await vi.waitFor(() => expect(edit().isActive).toBe(true));
    return edit().state!.value;
  };
  expect(await begin("name", "7")).toBe("better name");
  edit().cancel();
  // somebody else has named it meanwhile, or it is another one
  expect(await begin("new name", "7")).toBe("new name");
  edit().cancel();
  expect(await begin("name", "8")).toBe("name");
});
