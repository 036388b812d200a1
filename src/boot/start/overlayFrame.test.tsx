import { render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { mountOverlay } from "./overlayFrame.ts";

afterEach(() => {
  document.querySelector("iframe")?.remove();
  delete window.Norvane;
});

test("a screen reader finds what is asked above an open dialog", () => {
  const beside = document.body.appendChild(document.createElement("main"));
  mountOverlay();
  render(<ConfirmDialog open title="Save?" description="" onConfirm={() => {}} onOpenChange={() => {}} />);
  expect(screen.getByRole("dialog")).toBeTruthy();
  const isHidden = (element: Element) => element.getAttribute("aria-hidden") === "true";
  expect([beside, document.querySelector("iframe")!].map(isHidden)).toEqual([true, false]);
});

test("an overlay that the host could not give at first is asked for again", async () => {
  vi.useFakeTimers();
  mountOverlay();
  const frame = document.querySelector("iframe")!;
  const ask = vi.spyOn(frame, "src", "set").mockReturnValue();
  const finishLoading = () => {
    frame.dispatchEvent(new Event("load"));
    vi.runAllTimers();
  };
  finishLoading();
  expect(ask).toHaveBeenCalledExactlyOnceWith("/overlay.html");
  window.Norvane = { overlay: { onConfirmResult: () => () => {} } };
  finishLoading();
  expect(ask).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
