/*
 * Reads Markdown with footnotes and writes it again, to check their numbering, their place below
 * the text and that code keeps its signs.
 */
import { expect, test } from "vitest";
import { markdownToDocument } from "./fromMarkdown.ts";
import { documentToMarkdown } from "./toMarkdown.ts";

const read = (markdown: string) => documentToMarkdown(markdownToDocument(markdown), { whole: true });

test("the notes of a report stand below it, with their numbers in the text", () => {
  const text = read(`Claim.[^b] Another[^a], and \`[^b]\` again[^b]. Nobody's[^c].

[^a]: A *book*,
    page 3.
[^b]: its author

\`\`\`
[^a]: code
\`\`\``);
  expect(text).toBe(`Claim.[1] Another[2], and \`[^b]\` again[1]. Nobody's[^c].

\`\`\`
[^a]: code
\`\`\`

1. its author
2. A *book*, page 3.`);
  // A second round must change nothing: by now the numbers are plain text and the notes an
  // ordinary list.
  expect(read(text)).toBe(text);
});

test("a note just below a text doesn't join it with the next one", () => {
  expect(read("One[^1]\n[^1]: a note\n\nTwo")).toBe("One[1]\n\nTwo\n\n1. a note");
});
