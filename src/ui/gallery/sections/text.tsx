/*
 * Shows rendered Markdown, code blocks, a whole file and a copy button, all fed from the constants
 * at the end. The file example repeats its ten-line sample 500 times, so 5,000 lines go into a box
 * of fixed height.
 */
import { Code, CodeBlock, CodeFile } from "../../code.tsx";
import { CopyButton } from "../../copy.tsx";
import { Markdown } from "../../markdown.tsx";
import { Example } from "../example.tsx";

export const title = "Text and code";

export default function Text() {
  return (
    <>
      <Example name="Markdown">
        <Markdown text={ANSWER} className="max-w-[640px]" />
      </Example>
      <Example name="Code">
        <CodeBlock text={CODE} language="ts" className="w-[520px]" />
        <CodeBlock
          text={CHANGE}
          language="ts"
          title={<b className="font-semibold text-foreground">invoice.ts</b>}
          numbers={[19, 19, 20, 21]}
          marks={["removed", "added", "added", undefined]}
          className="w-[520px]"
        />
        <Code text={"$ npm test\n✓ money.test.ts"} className="w-[520px] rounded-card bg-sunken" />
      </Example>
      <Example name="A file">
        <div className="h-60 w-[520px] border border-line">
          <CodeFile text={CODE.repeat(500)} language="ts" marks={[undefined, "new", "new"]} />
        </div>
      </Example>
      <Example name="Copying">
        <CopyButton text="https://example.com" label="Copy the link" />
      </Example>
    </>
  );
}

/**
 * One answer with many kinds of Markdown in it. Backticks are escaped because the text is itself a
 * template literal. The script tag at the end shows what the renderer does with raw HTML.
 */
const ANSWER = `# 把琐事交出去
Each line is rounded on its own, the total once more. Three items at **3.335 €** show it:

- rounded by line: 3 × 3.34 = **10.02 €**
- rounded once: 10.005 → **10.01 €**

1. I keep the lines exact
2. and round in \`invoiceTotals\` alone, as [the guide](https://example.com) says.

- [x] Tests
- [ ] Changelog

> “Used to do the books every Friday.”

| You have | Try first |
|---|---|
| a heap of invoices | sort them by month |

## Next
\`\`\`ts
const total = roundToCents(net + tax);
\`\`\`
<script>alert("never")</script>`;

/**
 * The line break at the end matters: without it, repeating the text would join the last brace to
 * the next `import`.
 */
const CODE = `import type { Discount, Line } from "./types.ts";

/** What the customer owes, in the order's currency. */
export function invoiceTotals(lines: Line[], discount?: Discount) {
  let net = 0;
  for (const line of lines) {
    net += lineNet(line, discount);
  }
  return { net, tax: 0.2 * net, note: "rounded" };
}
`;

/**
 * Four lines, matched by position with the line numbers and marks given above: the removed line
 * and its first replacement are both 19, then come 20 and an unmarked 21.
 */
const CHANGE = `return { net, tax, gross: net + tax };
// Rounding happens here and nowhere else.
return {
  net: roundToCents(net),`;
