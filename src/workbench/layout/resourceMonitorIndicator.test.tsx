/*
 * Follows one resource through its states as the indicator sees them: dirty, failing, saved. The
 * reports go through the real store of unsaved resources; only the navigation at the end is
 * replaced.
 */
import { act, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { reportSaved, reportUnsaved, type UnsavedResource } from "#src/shell/unsavedResources.ts";
import { navigateToSearchResult } from "../palette/openHit.ts";
import { ResourceMonitorIndicator } from "./resourceMonitorIndicator.tsx";

// Vitest moves this call above the imports, so the indicator gets the replaced function too.
vi.mock("../palette/openHit.ts", () => ({ navigateToSearchResult: vi.fn() }));

beforeEach(async () => {
  // The queries below look for English names, so language and texts have to be there before
  // anything is drawn.
  await i18n.changeLanguage("en-US");
  await loadTexts(["monitor"]);
});

test("it is there only while something can't be saved, and leads to it", async () => {
  const plan: UnsavedResource = {
    type: "kivdoc",
    id: "d1",
    title: "Plan",
    spaceId: null,
    status: "dirty",
    save: async () => undefined,
  };
  render(<ResourceMonitorIndicator />);
  act(() => reportUnsaved(plan));
  expect(screen.queryByRole("button")).toBeNull();
  // The same resource again, now with an error. Being merely dirty showed no button.
  act(() => reportUnsaved({ ...plan, status: "error" }));
  await userEvent.click(screen.getByRole("button", { name: "Can’t save: 1" }));
  await userEvent.click(await screen.findByRole("menuitem", { name: /Plan/ }));
  expect(navigateToSearchResult).toHaveBeenCalledWith(
    expect.objectContaining({ id: "d1", type: "resource" }),
  );
  act(() => reportSaved(plan));
  expect(screen.queryByRole("button")).toBeNull();
});
