/*
 * Fills a document page with a sample text, a second writer and commented passages. The writer
 * changes the shared Yjs document directly, past the editor, while the passages are computed from
 * an editor state.
 */
import type { EditorState } from "@tiptap/pm/state";
import type { Doc, XmlElement, XmlText } from "yjs";
import { SHARED_BODY } from "#protocol/docs/nodes.ts";
import { buildCommentAnchor } from "#src/docs/comments/buildAnchor.ts";
import type { MarkedThread } from "#src/docs/comments/commentMarks.ts";
/** One of everything that a document can hold, as Markdown. */
export const LETTER = `# Spring in the garden

The beds by the wall get **six hours** of sun, which is *just* enough for tomatoes. See the [notes of last year](https://example.org/notes).

## What to do first

- [x] Order seeds
- [ ] Mend the fence
- [ ] Water, \`2 l\` for each plant

1. Dig
2. Rake
   - not too deep
3. Sow

> Whoever plants a garden believes in tomorrow.

| Plant | Rows | Weeks |
| --- | --- | --- |
| Tomato | 4 | 12 |
| Beans | 6 | 9 |

The area is $A = \\pi r^2$, and for all beds together

$$
\\sum_{i=1}^{n} a_i b_i
$$

\`\`\`ts
const litres = plants.length * 2;
\`\`\`

---

Until then.
`;

/** Lets somebody else type in the middle of a document, so many letters a second. */
export function typeInto(shared: Doc, perSecond: number): void {
  const body = shared.getXmlFragment(SHARED_BODY);
  // The casts aren't checked: the middle block must be an element whose first child is a text of
  // at least ten characters.
  const block = body.get(Math.floor(body.length / 2)) as XmlElement;
  const text = block.get(0) as XmlText;
  // 20 letters a second means one every 50 ms. The timer runs as long as the page does.
  setInterval(() => text.insert(10, "x"), 1_000 / perSecond);
}

/** Passages all over the document. */
export const commentOn = (state: EditorState, count: number): MarkedThread[] =>
  Array.from({ length: count }, (_, number) => {
    // Spreads the starts evenly: size 6,000 and 200 threads give 5, 35, 65 and so on.
    const from = Math.floor((state.doc.content.size / count) * number) + 5;
    const place = buildCommentAnchor(state, { from, to: from + 12 });
    return { id: `thread-${number}`, status: "open", ...place };
  });
