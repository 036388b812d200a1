/*
 * Scripts sample conversations for a page without a backend. SCENES maps a name to exchanges, each
 * pairing a person's message with a generator that plays the answer on a Turn. The generators
 * written here open the turn with begin, wrap text and tool calls in startMessage and endMessage,
 * and close with end, save for one that stops midway on purpose. The last part skips turns
 * altogether and hands out finished StoredMessage objects, single or by the hundred.
 */
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { type Turn, type TurnScript } from "#src/chat/runtime/testing/turn.ts";
import { abortTurn, errorTurn } from "#src/chat/runtime/testing/recordedTurns.ts";

/** What the person says, and the turn that answers it. */
export interface Exchange {
  message: string;
  blocks?: StoredMessage["content_blocks_json"];
  /**
   * Takes the turn to play on and returns a generator, so nothing of the answer happens until
   * somebody iterates it.
   */
  script: (turn: Turn) => TurnScript;
}

/**
 * Stops right after calling t1: no result, no endMessage, no end. The scene `work` thus stays at a
 * command that is still running, and billingEnd builds on exactly this state. Closing the message
 * or the turn here would break both.
 */
function* billingTurn(turn: Turn): TurnScript {
  // The clock starts a minute in the past and is moved by hand: 6 seconds for the thinking here,
  // 20 more in billingEnd. It ends 34 seconds before the moment at which the script began, so it
  // doesn't run into the future.
  turn.clock = Date.now() - 60_000;
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.think("Rounding, most likely. ", "I read the totals first.");
  turn.clock += 6_000;
  // The index from entries() makes the ids r0 to r3. A call and its runTool must carry the same
  // id, as that is what ties the result to the call.
  for (const [place, path] of ["invoice.ts", "money.ts", "types.ts", "invoice.test.ts"].entries()) {
    yield* turn.call(`r${place}`, "read_file", { path: `src/billing/${path}` });
    yield* turn.runTool(`r${place}`, { success: true, data: { path, content: "…" } });
  }
  yield* turn.endMessage();
  yield* turn.startMessage();
  // The pattern itself is part of the id, so the two patterns must differ. Both searches succeed
  // with an empty list of matches, which is a different case from a failed call.
  for (const pattern of ["roundToCents", "round\\("]) {
    yield* turn.call(`s${pattern}`, "grep_search", { pattern });
    yield* turn.runTool(`s${pattern}`, { success: true, data: { matches: [] } });
  }
  // The pieces are joined as they stand, so each one brings its own blank line at the end. Without
  // it the list would run into the sentence before it.
  yield* turn.say(
    "Each line is rounded on its own, the total once more. Three items at 3.335 € show it:\n\n",
    "- rounded by line: 3 × 3.34 = **10.02 €**\n- rounded once: 10.005 → **10.01 €**\n\n",
    "I keep the lines exact and round in `invoiceTotals` alone.",
  );
  yield* turn.call("e1", "edit_file", {
    path: "src/billing/invoice.ts",
    old_text: "  return { net, tax, gross: net + tax };",
    new_text: "  // Rounding happens here and nowhere else.\n  return { net: roundToCents(net) };",
  });
  yield* turn.runTool("e1", { success: true, data: { path: "src/billing/invoice.ts" } });
  yield* turn.endMessage();
  yield* turn.startMessage();
  yield* turn.call("t1", "run_terminal_command", {
    command: "npm test -- billing",
    explanation: "Run the billing tests",
  });
}

/**
 * Plays billingTurn to its open end first and goes on in the same message, which is why there is
 * no begin or startMessage before the result of t1.
 */
function* billingEnd(turn: Turn): TurnScript {
  yield* billingTurn(turn);
  turn.clock += 20_000;
  // Must use the id t1 that billingTurn left open, and must come before endMessage closes the
  // message that holds the call.
  yield* turn.runTool("t1", { success: true, data: { exit_code: 0, output: "20 tests" } });
  // This message stops for a tool, so another one follows with the closing words. Only that second
  // one stops with end_turn.
  yield* turn.stopReason("tool_use", { input_tokens: 9000, output_tokens: 900 });
  yield* turn.endMessage();
  yield* turn.startMessage();
  yield* turn.say(
    "Both calls now share one helper. Use it like this:\n\n",
    "```ts\nconst total = roundToCents(net + tax);\n```",
  );
  yield* turn.stopReason("end_turn", { input_tokens: 9400, output_tokens: 300 });
  yield* turn.endMessage();
  yield* turn.end();
}

/**
 * Returns a generator function, not a generator: it has the shape that Exchange.script asks for,
 * and every call plays the same pieces from the start. One message holds them all.
 */
const says = (...pieces: string[]) =>
  function* sayTurn(turn: Turn): TurnScript {
    yield* turn.begin();
    yield* turn.startMessage();
    yield* turn.say(...pieces);
    yield* turn.stopReason("end_turn", { input_tokens: 900, output_tokens: 120 });
    yield* turn.endMessage();
    yield* turn.end();
  };

/**
 * Backticks and backslashes are escaped for the template literal, so `\\pi` reaches the renderer
 * as `\pi`. Indentation counts as well: the paragraph under the second item has three spaces,
 * which keeps it inside of the item and lets the numbering go on with 3. The end mixes in
 * right-to-left text, and a link that Chinese punctuation follows without a space.
 */
const MARKDOWN = `# Heading one
Some words, **bold**, *slanted*, ~~struck~~, \`code\`, a [link](https://example.com/page) and https://example.com.

## Heading two
1. First
2. Second
   - inner
   - other

   A paragraph inside of the item.
3. Third

- [x] done
- [ ] open

> A quotation
> of two lines

| Name | Price | Note |
|---|---:|---|
| Tea | 3.20 € | hot |
| Coffee | 2.80 € | strong, with a longer text that breaks into several lines when there is no room |

\`\`\`ts
import { roundToCents } from "./money.ts";

/** What the customer owes. */
export function total(lines: Line[]): number {
  return roundToCents(lines.reduce((sum, { price }) => sum + price, 0));
}
\`\`\`

\`\`\`mermaid
flowchart LR
  A[Order] --> B{Paid?}
  B -->|yes| C[Ship]
  B -->|no| D[Remind]
\`\`\`

The area is $$\\pi r^2$$ and

$$
\\int_0^1 x^2\\,dx = \\frac{1}{3}
$$

---

שלום עולם, זה מבחן.

- أولاً: اقرأ الملف.
- ثانياً: اكتب الملخص.

中文段落：行内代码 \`npm test\`，以及链接 https://example.com/路径，后面还有文字。`;

/**
 * The script tag, the onerror handler and two of the links all set window.hacked, so one look at
 * that property tells whether any of them ran. The rest is broken or oversized on purpose: a
 * diagram that doesn't parse, a table with uneven rows, a word of 516 letters. The last code block
 * stays open and has to remain at the end, since it would swallow whatever came after it.
 */
const HOSTILE = `<script>window.hacked = 1</script><img src=x onerror="window.hacked = 1">

<div style="position:fixed;inset:0;background:red">covers</div>

[click](javascript:window.hacked=1) [data](data:text/html,<script>window.hacked=1</script>) [file](file:///etc/passwd)

![picture](https://example.com/track.png)

**never closed, \`also not closed

\`\`\`mermaid
flowchart LR
  A --> --> ][
\`\`\`

| broken | table
|---
| a | b | c | d

<details><summary>More</summary>inside</details>

${"averyveryverylongwordwithoutanyplacetobreak".repeat(12)}

\`\`\`js
while (true) {`;

function* todoTurn(turn: Turn): TurnScript {
  const tasks = ["Read the invoices", "Sort them by month", "Write the summary"];
  // Builds the whole list anew for a number of finished tasks. With done = 1 the states are
  // completed, in_progress, pending; with done = 3 no place equals it any more and all are
  // completed.
  const listed = (done: number) =>
    tasks.map((content, place) => ({
      id: `${place}`,
      content,
      status: place < done ? "completed" : place === done ? "in_progress" : "pending",
    }));
  yield* turn.begin();
  yield* turn.startMessage();
  // Runs once more than there are tasks: passes 0 to 2 announce a task and read its file, pass 3
  // only closes the list.
  for (let done = 0; done <= tasks.length; done++) {
    const closed = done === tasks.length;
    const action = done === 0 ? "open" : closed ? "close" : "update";
    yield* turn.call(`todo${done}`, "todo", { action });
    yield* turn.runTool(`todo${done}`, { success: true, data: { action, items: listed(done), closed } });
    // Leaves before the read, because there is no file for a fourth task.
    if (closed) break;
    yield* turn.call(`read${done}`, "read_file", { path: `invoices/${done}.csv` });
    yield* turn.runTool(`read${done}`, { success: true, data: { content: "…" } });
  }
  yield* turn.say("All three months are in `summary.md`.");
  yield* turn.endMessage();
  yield* turn.end();
}

/**
 * Answers NEWS, a message that comes from a finished command and not from a person. It has text
 * alone, without a tool call.
 */
function* backgroundTurn(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.say("The server's log shows it: the port was taken. I chose another one.");
  yield* turn.endMessage();
  yield* turn.end();
}

const NEWS = `<task-notification kind="shell"><command>npm run dev</command><exit-code>1</exit-code></task-notification>`;

/** As it was pasted: a whole file of code, and data without an empty line. */
const LONG = `Here is the whole file:\n\n\`\`\`ts\n${"export const value = compute(42); // and so on\n".repeat(10_000)}\`\`\`\n\n${"lorem ipsum ".repeat(5_000)}\n\n${">".repeat(3_000)} deep\n\n| a | b |\n|---|---|\n${"| one | two |\n".repeat(500)}`;

/**
 * The order within a scene matters: `done` has a finished turn first, then one that fails and one
 * that is aborted, so the later two have a history above them.
 */
export const SCENES: Record<string, readonly Exchange[]> = {
  work: [
    {
      message: "Some discounted orders come out a cent off. Find out why, fix it and run the billing tests.",
      blocks: [{ type: "code_file", file_path: "/home/jonas/billing/src/invoice.ts", label: "invoice.ts" }],
      script: billingTurn,
    },
  ],
  done: [
    {
      message: "Some discounted orders come out a cent off. Find out why, fix it and run the billing tests.",
      script: billingEnd,
    },
    { message: "Thanks! Now upgrade the PDF library.", script: errorTurn },
    { message: "And run all tests.", script: abortTurn },
  ],
  todos: [{ message: "Sum up the invoices.", script: todoTurn }],
  news: [{ message: NEWS, script: backgroundTurn }],
  long: [{ message: "All of it, please.\n".repeat(400), script: says(LONG) }],
  markdown: [{ message: "Show me everything.", script: says(MARKDOWN) }],
  hostile: [{ message: "<b>Not bold</b> <script>alert(1)</script>", script: says(HOSTILE) }],
};

/**
 * The SVG has to be encoded: the raw `#` of its colour would start the fragment of the URL and cut
 * the picture off there.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="400" height="240"><rect width="400" height="240" fill="#7ab"/></svg>')}`;

/** Everything that can go with a person's message. */
export const WITH_EVERYTHING: StoredMessage = {
  id: "given",
  role: "user",
  created_at: "2026-12-31T10:00:00Z",
  content: "Compare both and put the differences into a table.",
  reply_to_preview: "Each line is rounded on its own, the total once more. Three items at 3.335 € show it.",
  content_blocks_json: [
    {
      type: "code_selection",
      file_path: "src/invoice.ts",
      start_line: 12,
      end_line: 30,
      preview: "const a = 1;",
    },
    { type: "webpage", url: "https://example.com/rates", label: "VAT rates for 2027" },
    { type: "folder", folder_path: "/home/jonas/billing", label: "billing" },
    { type: "conversation_reference", session_id: "s2", label: "Upgrade the PDF library" },
  ],
  attachments_json: [
    {
      type: "file",
      filename: "Kostenvoranschlag_Dachsanierung_Einfamilienhaus_2027.pdf",
      mime_type: "application/pdf",
      size: 3_400_000,
      file_id: "f1",
    },
    {
      type: "image",
      filename: "chart.svg",
      mime_type: "image/svg+xml",
      size: 900,
      file_id: "f2",
      url: PICTURE,
    },
  ],
};

/** Questions and answers of all lengths, as they come from storage. `from` numbers the first one. */
export function longConversation(count: number, from = 0): StoredMessage[] {
  // Ids, times and texts depend on the number alone, so neighbouring ranges fit together without
  // gap or overlap: (4, 0) gives m0 to m3 and (4, 4) goes on with m4.
  return Array.from({ length: count }, (_, place) => {
    const number = from + place;
    // One minute for each number from a fixed day, so that the order by time equals the order by
    // number. Number 61 is at 01:01 UTC.
    const created_at = new Date(Date.UTC(2026, 0, 1) + number * 60_000).toISOString();
    const id = `m${number}`;
    // every fourth message is the person's, the three behind it are the agent's steps
    if (number % 4 === 0)
      return { id, role: "user", created_at, content: `Question ${number}: what comes next?` };
    // Remainders 1 and 2 become a file read with its result, remainder 3 the written answer. Its
    // length varies from 1 to 23 sentences but is the same each time: number 3 has 22 (21 % 23 +
    // 1), number 7 has 4 (49 % 23 + 1).
    const blocks: StoredMessage["content_blocks_json"] =
      number % 4 < 3
        ? [
            {
              type: "tool_use",
              id: `c${number}`,
              name: "read_file",
              input: { path: `src/file${number}.ts` },
            },
            { type: "tool_result", tool_use_id: `c${number}`, content: '{"success":true}', is_error: false },
          ]
        : [{ type: "text", text: `Answer ${number}.\n\n${SENTENCE.repeat(1 + ((number * 7) % 23))}` }];
    return { id, role: "assistant", created_at, content_blocks_json: blocks };
  });
}

/**
 * May stand below longConversation, as it is read only when that function is called, after the
 * module has loaded.
 */
const SENTENCE = "The totals are rounded **once**, at the end, by `roundToCents`. ";
