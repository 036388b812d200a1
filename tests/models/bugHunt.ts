import { type ModelRequest, type Turn, textOf } from "./scriptedServer.ts";

/** A small shop whose test fails: large orders get no discount. */
export const SHOP = {
  "package.json": `{
  "name": "shop",
  "type": "module",
  "scripts": { "test": "node --test" }
}
`,
  "price.js": `/** What an order costs. From 100 on there is a discount of a tenth. */
export function price(amounts) {
  const total = amounts.reduce((sum, amount) => sum + amount, 0);
  return total > 100 ? total * 0.9 : total;
}
`,
  "price.test.js": `import assert from "node:assert";
import { test } from "node:test";
import { price } from "./price.js";

test("small orders cost their sum", () => assert.equal(price([20, 30]), 50));
test("there is a discount from 100 on", () => assert.equal(price([60, 40]), 90));
`,
  "README.md": "# Shop\n\nPrices of a small shop. `npm test` runs the tests.\n",
};

const TESTS = { command: "npm test", explanation: "See which test fails" };

/** Plays an agent that makes the failing test pass: it looks, changes one line, and checks. */
export function huntBug({ messages }: ModelRequest): Turn {
  const asked = messages.findLastIndex(({ role }) => role === "user");
  const answers = messages.slice(asked + 1).filter(({ role }) => role === "tool");
  const last = textOf(answers.at(-1)?.content);
  if (/did not allow|Stopped by the user/.test(last))
    return [{ text: "All right, I leave it as it is. Tell me how you would like to go on." }];
  switch (answers.length) {
    case 0:
      return [
        { reasoning: "The test fails somewhere. Running it first shows where to look." },
        { text: "I run the tests first, to see what fails." },
        { call: "run_terminal_command", input: TESTS },
        usage(1),
      ];
    case 1:
      return [
        { text: "An order of exactly 100 gets no discount. I look at how the price is made." },
        { call: "read_file", input: { path: "price.js" } },
        { call: "read_file", input: { path: "price.test.js" } },
        usage(2),
      ];
    case 3:
      return [
        {
          reasoning:
            "The comment says “from 100 on”, and the test agrees. The comparison leaves out 100 itself.",
        },
        { text: "The comparison leaves out 100 itself. One character mends it." },
        {
          call: "edit_file",
          input: {
            path: "price.js",
            old_string: "total > 100",
            new_string: "total >= 100",
            explanation: "Give the discount from 100 on",
          },
        },
        usage(3),
      ];
    case 4:
      return [
        { text: "Now the tests again." },
        { call: "run_terminal_command", input: { ...TESTS, explanation: "Check the change" } },
        usage(4),
      ];
    default:
      return [
        {
          text: `Both tests pass now.

**What was wrong:** \`price.js\` gave the discount only *above* 100, although it is due from 100 on.

**What I changed:** \`total > 100\` became \`total >= 100\`. Nothing else.`,
        },
        usage(5),
      ];
  }
}

const usage = (step: number) => ({
  usage: { prompt_tokens: 1_400 + 600 * step, completion_tokens: 60, cached_tokens: 600 * step },
});
