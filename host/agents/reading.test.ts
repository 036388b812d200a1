/*
 * Checks what a model gets to see of attachments, pictures and long tool results, by running a
 * whole engine against a scripted model and reading the requests that arrive there. Each test
 * starts its engine through one helper, which also fills the shared variable that the other
 * helpers and the cleanup use. Scripts are either fixed lists of answers or functions that choose
 * an answer from the messages so far, which is needed where a file's name is known only during the
 * run.
 */
import { existsSync, globSync, readFileSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import sharp from "sharp";
import { afterEach, describe, expect, it } from "vitest";
import { type Script, textOf } from "../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../tests/startEngine.ts";
import { startWork } from "../../tests/startWork.ts";
import { findBox } from "../processes/box.ts";

/**
 * This is awaited at the top because the condition for skipping a test is read while the tests are
 * being declared, before any hook runs.
 */
const hasBox = (await findBox()) !== null;

let test: TestEngine;
afterEach(() => test.close());

/**
 * Call this before anything that uses the shared engine, such as an upload or a look at the last
 * request. Setting the variable here also lets the hook above close the engine.
 */
async function open(script: Script, files: Record<string, string | Uint8Array> = {}) {
  const work = await startWork(script, files);
  test = work.test;
  return work;
}

/** What the model was sent last, message by message; of a picture its size in pixels. */
function lastRequest(): Promise<string[]> {
  // The first message is the system prompt, which is left out, so index 0 of the result is the
  // person's first message.
  const { messages } = test.models.requests.at(-1)!.body;
  const told = messages.slice(1).map(async ({ role, content }) => {
    // Content may be plain text or a list of parts. Missing content counts as an empty list and
    // leaves just the role.
    if (typeof content === "string") return `${role}: ${content}`;
    const parts = await Promise.all(((content ?? []) as Part[]).map(describePart));
    return `${role}: ${parts.join(" ")}`;
  });
  return Promise.all(told);
}

interface Part {
  text?: string;
  image_url?: { url: string };
}

async function describePart({ text, image_url }: Part): Promise<string> {
  if (!image_url) return text ?? "";
  // Format and size are read from the decoded bytes after the comma, not from the type that the
  // data URL claims.
  const { format, width, height } = await sharp(
    Buffer.from(image_url.url.split(",")[1]!, "base64"),
  ).metadata();
  return `(${format} ${width} × ${height})`;
}

/** A photograph as a phone takes it, some MB large. */
const photograph = () => {
  // Noise hardly compresses, so the JPEG becomes as large as a real photograph; a plain white
  // picture would shrink to little.
  const noise = { type: "gaussian", mean: 128, sigma: 30 } as const;
  const create = { width: 2_400, height: 1_800, channels: 3, background: "white", noise } as const;
  return sharp({ create }).jpeg({ quality: 95 }).toBuffer();
};

/**
 * Text that names no attachment gives an empty string, and the script for the form uses that to
 * know when it is done.
 */
const nameIn = (text: string) => /lies at (attachments\/\S+),/.exec(text)?.[1] ?? "";

describe("what people attach", () => {
  it.skipIf(!hasBox)("is found by the agent's tools and by its commands", async () => {
    // The script looks at the last message to tell a fresh question from tool results, so it makes
    // the same two calls again in the second run.
    const script: Script = ({ messages }) => {
      const file = nameIn(textOf(messages[1]!.content));
      if (messages.at(-1)!.role === "tool") return [{ text: "Done" }];
      return [
        { call: "read_file", input: { path: file, offset: 2_999 } },
        { call: "run_terminal_command", input: { command: `tail -n 1 "$ATTACHMENTS/${basename(file)}"` } },
      ];
    };
    const { page, workingDir } = await open(script);
    const lines = Array.from({ length: 3_000 }, (_, line) => `${line},sold`);
    const attachments = [await test.upload("sales.csv", "text/csv", lines.join("\n"))];
    await page.ask.startRun(test.request("Sum it up", { workingDir, attachments }));
    await page.ended();
    const request = await lastRequest();
    // The person's message and the assistant's calls come first, so the slice leaves one result
    // for each call, in the order of the calls.
    expect(request.slice(2)).toEqual([
      "tool: 2999\t2998,sold\n3000\t2999,sold\n\n(lines 2999–3000 of 3000)",
      "tool: 2999,sold",
    ]);

    // another device has only the conversation
    for (const folder of globSync(join(test.dataDir, "accounts/**/attachments")))
      rmSync(folder, { recursive: true });
    // This message brings no attachment. The script takes the name from the first message of the
    // conversation, and the file has to be back for the command to print its last line.
    await page.ask.startRun(test.request("Once more", { workingDir }));
    await page.ended(2);
    expect((await lastRequest()).at(-1)).toBe("tool: 2999,sold");
  });

  it("can be opened by the agent also when it comes with a form's answers", async () => {
    // Three steps follow from the last message: without a tool result the form is asked, a result
    // that names an attachment has it read, and the file's text, which names none, ends the run.
    const script: Script = ({ messages }) => {
      const last = messages.at(-1)!;
      if (last.role !== "tool")
        return [
          {
            call: "ask_form",
            input: { title: "Plan", fields: [{ key: "plan", type: "upload", label: "" }] },
          },
        ];
      const file = nameIn(textOf(last.content));
      return file ? [{ call: "read_file", input: { path: file } }] : [{ text: "Thank you" }];
    };
    const { page, workingDir } = await open(script);
    await page.ask.startRun(test.request("Ask me for the plan", { workingDir }));
    await expect.poll(() => page.payloadsOf("ask_form_required")).toHaveLength(1);
    // The form's field and the attachment share this address, which is what links them. The agent
    // is to see the file's name in its place.
    const url = "http://127.0.0.1:1/plan.txt";
    const file = { ...(await test.upload("plan.txt", "text/plain", "Buy milk\n".repeat(4_000))), url };
    const interruptId = String(page.payloadsOf("ask_form_required")[0]!.interrupt_id);
    const payload = { field_values: { plan: url }, attachments: [file] };
    await page.ask.answerInteraction({ sessionId: test.sessionId, interruptId, payload });
    await page.ended();
    // Without the assistant's messages three remain: the question, the form's answer and the
    // content of the file.
    const [, answer, content] = (await lastRequest()).filter((message) => !message.startsWith("assistant"));
    expect(answer).toContain('"plan":"plan.txt"');
    expect(answer).not.toContain(url);
    expect(content).toContain("Buy milk");
  });

  it("is seen in a size that services take, and can be opened as a file", async () => {
    const { page, workingDir } = await open([[{ text: "I see" }]]);
    await test.setModel({ capabilities_config: { supports_vision: true } });
    // Latin-1 gives each byte a character of its own, so a string can carry the JPEG's bytes
    // without loss.
    const attachments = [
      await test.upload("cat.jpg", "image/jpeg", (await photograph()).toString("latin1")),
      await test.upload("broken.png", "image/png", "\x89PNG"),
    ];
    await page.ask.startRun(test.request("Look", { workingDir, attachments }));
    await page.ended();
    const [asked = ""] = await lastRequest();
    // The longer side shrinks from 2,400 to 1,568 pixels, and the shorter one follows: 1,800 ×
    // 1,568 / 2,400 = 1,176. No second bracket may come right after it, so the broken PNG isn't
    // sent as a picture.
    expect(asked).toMatch(/^user: \(jpeg 1568 × 1176\) [^(]/);
    expect(asked).toMatch(/cat\.jpg .* lies at attachments\/\S+cat\.jpg,/);
  });

  it("is seen also as the picture of a slide with marked elements, which its words don't repeat", async () => {
    const { page, workingDir } = await open([[{ text: "I see" }]]);
    await test.setModel({ capabilities_config: { supports_vision: true } });
    const create = { width: 800, height: 450, channels: 3, background: "white" } as const;
    const dataUrl = `data:image/png;base64,${(await sharp({ create }).png().toBuffer()).toString("base64")}`;
    const selection = { elementIds: ["title", "logo"], visualPreview: { dataUrl } };
    const blocks = [{ type: "slide", slide_id: "deck", ppt_selection: selection }] as never;
    // The same blocks go in as context and as part of the person's message, yet just one picture
    // may open the request.
    const options = { workingDir, contextBlocks: blocks, userMessageBlocks: blocks };
    await page.ask.startRun(test.request("Look", options));
    await page.ended();
    const [asked = ""] = await lastRequest();
    // At 800 × 450 the picture is small enough to keep its size and format.
    expect(asked).toMatch(/^user: \(png 800 × 450\) [^(]/);
    expect(asked).toContain('"elementIds":["title","logo"]');
    // The selection's words keep the ids of the elements but lose the picture's data, which would
    // otherwise be sent a second time as text.
    expect(asked).not.toContain("base64");
  });
});

it("an agent knows where its files land, also in a workspace without a folder", async () => {
  const write = { call: "write_file", input: { path: "notes.md", contents: "Notes" } };
  const { page, approve } = await open([[{ text: "Hello" }], [write], [{ text: "Done" }]]);
  await page.ask.startRun(test.request("Hello"));
  await page.ended();
  const system = textOf(test.models.requests[0]!.body.messages[0]!.content);
  // The folder is taken from the system prompt, since the run was started without one and the test
  // can't know it beforehand.
  const [, folder = ""] = /You work in the folder (.+), on /.exec(system) ?? [];
  // Being told of the folder doesn't make it: after a run without tool calls it is still missing,
  // and the write in the next run creates it.
  expect(existsSync(folder)).toBe(false);
  await page.ask.startRun(test.request("Take notes"));
  await approve(1);
  await page.ended(2);
  expect(readFileSync(join(folder, "notes.md"), "utf8")).toBe("Notes");
});

it("one step never fills a small window, whatever its tools find", async () => {
  // Each line has 46 characters with its break, so the file has 138,000, far more than the limit
  // of 8,192 × 3 = 24,576 checked below.
  const long = "A line of some forty letters, as many as here\n".repeat(3_000);
  const calls = [
    { call: "read_file", input: { path: "long.txt" } },
    { call: "grep_search", input: { pattern: "line", max_results: 500 } },
    { call: "run_terminal_command", input: { command: "cat long.txt" } },
  ];
  const requests = new Array<number>();
  const { page, workingDir } = await open(
    ({ messages }, number) => {
      // Every request is measured, not just the last, because the three results arrive together in
      // the second one.
      requests.push(JSON.stringify(messages).length);
      return number === 0 ? calls : [{ text: "Long indeed" }];
    },
    { "long.txt": long },
  );
  await test.setModel({ context_window_tokens: 8_192 });
  await page.ask.startRun(test.request("Look", { workingDir }));
  await page.ended();
  // a token has some three letters
  expect(Math.max(...requests)).toBeLessThan(8_192 * 3);
  // Staying small isn't enough: the run must also reach its answer and end as completed, once.
  expect([page.text(), page.terminals()]).toEqual(["Long indeed", ["completed"]]);
});

it("receipts are seen one by one, each below its name", async () => {
  const names = ["a.jpg", "b.jpg", "c.jpg"];
  const receipt = await photograph();
  const calls = names.map((path) => ({ call: "read_file", input: { path } }));
  const { page, workingDir } = await open(
    [calls, [{ text: "Three" }]],
    Object.fromEntries(names.map((name) => [name, receipt])),
  );
  await test.setModel({ capabilities_config: { supports_vision: true } });
  await page.ask.startRun(test.request("Sum them up", { workingDir }));
  await page.ended();
  const shown = names.map((name) => `${join(workingDir, name)}: (jpeg 1568 × 1176)`);
  // The three pictures arrive in one message after the tool results, each directly behind its
  // path, so that the model can tell them apart.
  expect((await lastRequest()).at(-1)).toBe(`user: ${shown.join(" ")}`);
  // The limit holds for the whole request with all three pictures in it, so they must have been
  // made smaller on the way.
  expect(JSON.stringify(test.models.requests.at(-1)!.body).length).toBeLessThan(2_000_000);
});
