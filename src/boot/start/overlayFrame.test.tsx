import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { mountOverlay } from "./overlayFrame.ts";

test("a screen reader finds what is asked above an open dialog", () => {
  const beside = document.body.appendChild(document.createElement("main"));
  mountOverlay();
  render(<ConfirmDialog open title="Save?" description="" onConfirm={() => {}} onOpenChange={() => {}} />);
  expect(screen.getByRole("dialog")).toBeTruthy();
  const isHidden = (element: Element) => element.getAttribute("aria-hidden") === "true";
  expect([beside, document.querySelector("iframe")!].map(isHidden)).toEqual([true, false]);
});
