/*
 * Checks where the focus goes when renaming is broken off with Escape. The first round leaves the
 * focus alone and expects it on the title; the second moves it to another field before the next
 * frame and expects it to stay there.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { createDeck } from "../store/deck.ts";
import { DeckScope } from "../store/deckScope.tsx";
import { PresentationTitle } from "./presentationTitle.tsx";

it("gives the keyboard back to the title after Escape, unless it is elsewhere by then", async () => {
  const deck = createDeck();
  deck.store.getState().setPresentation(projectToPresentation({ name: "Harbour talk" }));
  render(
    <TooltipProvider>
      <DeckScope deck={deck}>
        <PresentationTitle canEdit />
        <input aria-label="Search" />
      </DeckScope>
    </TooltipProvider>,
  );
  // Looked up anew each time, because the field replaces the button while the name is written and
  // a new button comes back afterwards.
  const title = () => screen.getByRole("button", { name: "Harbour talk" });
  // The title asks for its frame during the key press, before this one is asked for, so its
  // callback has run when the promise resolves.
  const drawn = () => new Promise((resolve) => requestAnimationFrame(resolve));
  const leave = () => {
    fireEvent.click(title());
    fireEvent.keyDown(screen.getByDisplayValue("Harbour talk"), { key: "Escape" });
  };
  leave();
  await drawn();
  expect(document.activeElement).toBe(title());
  leave();
  screen.getByLabelText("Search").focus();
  await drawn();
  expect(document.activeElement).toBe(screen.getByLabelText("Search"));
});
