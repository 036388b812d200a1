/*
 * Checks through real clicks how StarterIdeas fills a composer: an untouched idea gives way to the
 * next one, while edited text stays and gets the idea after a blank line.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { StarterIdeas } from "./starterIdeas.tsx";

const SCOPE = "draft:ideas";
const text = () => composerContent(SCOPE).text;

test("another idea replaces one that nobody has touched, and never the person's own words", () => {
  render(<StarterIdeas scopeKey={SCOPE} />);
  const [first, second] = screen.getAllByRole("button");
  fireEvent.click(first!);
  const idea = text();
  fireEvent.click(second!);
  expect(text()).not.toContain(idea);
  const other = text();

  // The added words make the text differ from the idea just taken.
  changeComposer(SCOPE, { text: `${other} By Friday.` });
  fireEvent.click(first!);
  expect(text()).toBe(`${other} By Friday.\n\n${idea}`);
});
