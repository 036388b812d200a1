/*
 * Checks when KeptText saves and what its box shows meanwhile, on a clock that the tests move by
 * hand. The helper open renders it in a small form that lists the saved texts and can answer with
 * prepared outcomes first.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { KeptText, type SaveOutcome } from "./keptText.tsx";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The form shows what is saved, and takes back what isn't. */
function open(finish: (text: string) => string, outcomes: SaveOutcome[] = []) {
  const saved: string[] = [];
  function Form() {
    const [value, setValue] = useState("");
    const onSave = async (text: string) => {
      // Prepared outcomes are used up in order; after them each save succeeds.
      const outcome = outcomes.shift() ?? "saved";
      if (outcome !== "saved") return outcome;
      saved.push(text);
      setValue(text);
      return outcome;
    };
    return <KeptText isLine label="words" placeholder="" {...{ value, onSave, finish }} />;
  }
  render(<Form />);
  const box = screen.getByRole<HTMLTextAreaElement>("textbox");
  const rest = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  return {
    saved,
    box,
    rest,
    async type(text: string) {
      fireEvent.focus(box);
      fireEvent.change(box, { target: { value: box.value + text } });
      // Longer than the pause of 800 ms after which KeptText saves.
      await rest(1_000);
    },
    async leave() {
      fireEvent.blur(box);
      await rest(0);
    },
  };
}

test.each([
  ["a title", (text: string) => text.trim(), ["Which ", "boat? "], ["Which", "Which boat?"]],
  [
    "an address",
    (text: string) => normalizeOpenableUrl(text) ?? text.trim(),
    ["https", "://a.example", "/x"],
    ["https://a.example", "https://a.example/x"],
  ],
])("whoever rests while writing %s goes on with what they typed", async (_, finish, parts, saved) => {
  // With the title, "Which " is saved as "Which" while the box keeps its space, so "boat? " can
  // follow. With the address, "https" isn't saved, since finish would change more than the outer
  // spaces while the person is still inside.
  const field = open(finish);
  for (const part of parts) await field.type(part);
  expect(field.box.value).toBe(parts.join(""));
  await field.leave();
  expect(field.saved).toEqual(saved);
  expect(field.box.value).toBe(saved.at(-1));
});

test("what nobody answered for stays, and is saved as soon as somebody does", async () => {
  // The first outcome meets the save after the pause, the second the one on leaving. That failure
  // starts a new wait of 5,000 ms, after which the third try succeeds.
  const field = open(String, ["unanswered", "unanswered"]);
  await field.type("For how long?");
  await field.leave();
  expect([field.box.value, field.saved]).toEqual(["For how long?", []]);
  await field.rest(5_000);
  expect([field.box.value, field.saved]).toEqual(["For how long?", ["For how long?"]]);
});
