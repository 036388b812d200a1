import { afterEach, expect, test } from "vitest";
import { getMessageController } from "#src/ui/toast.tsx";
import { receive } from "./messages.ts";

const toasts = getMessageController();
const shown = () => toasts.getVisibleItems().map(({ key, type, content }) => [key, type, content]);

afterEach(() => toasts.reset());

test("a change to a toast leaves the rest of it, and closing one without a name closes none", () => {
  receive({ type: "toast", id: "copy", variant: "warning", title: "Copying" });
  receive({ type: "toast-control", action: "update", id: "copy", title: "Half of it", variant: undefined });
  receive({ type: "toast-control", action: "update", id: "other", title: "New" });
  receive({ type: "toast-control", action: "destroy" });
  expect(shown()).toEqual([
    ["other", "info", "New"],
    ["copy", "warning", "Half of it"],
  ]);

  receive({ type: "toast-control", action: "destroy", id: "copy" });
  expect(shown()).toEqual([["other", "info", "New"]]);
});
