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
