/*
 * Renders the sources a document's text can come from and checks which one wins: JSON with content
 * before Markdown, Markdown where the JSON is an empty object, and an empty text for blanks.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { DocRenderer, type DocRendererProps } from "./docRenderer.tsx";

const json: DocumentNode = {
  type: "doc",
  content: [{ type: "paragraph", content: [{ type: "text", text: "From JSON" }] }],
};

test.each<[string, DocRendererProps, string]>([
  ["its JSON", { contentJson: json, contentMarkdown: "From *Markdown*" }, "From JSON"],
  [
    "Markdown where the JSON is empty",
    { contentJson: {}, contentMarkdown: "From *Markdown*" },
    "From Markdown",
  ],
  ["nothing for blanks", { contentMarkdown: " \n " }, ""],
])("a document's text shows %s, to read", async (_, props, expected) => {
  render(<DocRenderer {...props} />);
  const text = await screen.findByRole("textbox");
  // No row passes editable, so false here comes from the component's default.
  expect([text.textContent, text.getAttribute("contenteditable")]).toEqual([expected, "false"]);
});
