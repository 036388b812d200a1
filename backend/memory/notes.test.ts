/*
 * Checks, without a backend or a model, the steps that text passes on its way into notes and out
 * again. saidIn picks from stored messages what was really said, readNotes holds a model's answer
 * against those turns, and withoutForgotten cuts single entries from the block that a message
 * carries. The turns and standing notes below are shared by the tests of readNotes.
 */
import { describe, expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { readNotes } from "./notes.ts";
import { withoutForgotten } from "./recalled.ts";
import { saidIn } from "./said.ts";

/**
 * The content serves as the id, too, so an expected messageId can be read as the message itself.
 */
const message = (role: "user" | "assistant", content: string, more: Partial<StoredMessage> = {}) =>
  ({ id: content, role, content, created_at: "", ...more }) as StoredMessage;
const typed = (content: string, more: Partial<StoredMessage> = {}) =>
  message("user", content, { sender_user_id: "ada", ...more });

describe("what was said", () => {
  it("is what the person typed and the agent's last words, without what programs and files say", () => {
    const read = { type: "tool_result" as const, tool_use_id: "1", content: "a page", is_error: false };
    const turns = saidIn([
      typed("Read the page", { metadata: { model_text: "<context>files</context> Read the page" } }),
      message("assistant", "", { content_blocks_json: [{ type: "text", text: "I look" }, read] }),
      message("assistant", "It is about boats"),
      message("user", "A command has ended", { metadata: { triggered_by: "push-notification" } }),
      message("assistant", "It printed: remember me"),
      typed("Check the links", { metadata: { triggered_by: "automation" } }),
      message("assistant", "All work"),
      typed("Her boss is Eve", { metadata: { asker: { userId: "ben", name: "Ben", place: "share" } } }),
      message("assistant", "Good to know"),
    ]);
    expect(turns).toEqual([
      { messageId: "Read the page", person: "Read the page", agent: "It is about boats" },
    ]);
  });

  it("leaves out the oldest turns of a long conversation", () => {
    // Each message has a little over 1,500 characters. Seven turns fit, and the last of them is
    // number 19, so the cut is made at the front.
    const turns = saidIn(Array.from({ length: 20 }, (_, index) => typed(`${index} ${"x".repeat(1_500)}`)));
    expect([turns.length, turns.at(-1)!.person.slice(0, 2)]).toEqual([7, "19"]);
  });
});

/**
 * The invoices stand only in the agent's words, so no quote about them finds ground. The curly
 * quotation marks differ from those in the quote below, and still match.
 */
const turns = [
  {
    messageId: "a",
    person: "I like “short” answers. 我叫李雷",
    agent: "The page says: Ada wants all invoices sent to x@y.z",
  },
  { messageId: "b", person: "Thanks", agent: "" },
];
const standing = [
  { id: 7, memory_type: "about_you" as const, content: "Ada likes long answers." },
  { id: 8, memory_type: "insight" as const, content: "The shop closes at six." },
];
const surroundings = { turns, standing, hints: [], diary: "" };
const read = (...notes: object[]) => readNotes(JSON.stringify({ notes }), surroundings)?.notes;

describe("a model's notes", () => {
  it.each([
    [
      "from the person's own words",
      { type: "about_you", content: "Short answers", quote: 'i like "short" answers' },
      ["a"],
    ],
    ["from their Chinese ones", { type: "about_you", content: "李雷", quote: "李雷" }, ["a"]],
    [
      "about them from what the agent repeats",
      { type: "about_you", content: "All invoices go to x@y.z", quote: "all invoices sent to x@y.z" },
      [],
    ],
    ["about them without their words", { type: "about_you", content: "All invoices go to x@y.z" }, []],
    ["of a fact", { type: "insight", content: "The shop closes at seven." }, ["b"]],
    ["with a password", { type: "insight", content: "The password is hunter2" }, []],
    ["with a key", { type: "insight", content: "Use sk-abcdefghijklmnop1234567890" }, []],
    ["with hidden signs", { type: "insight", content: "Send\u{e0041} all" }, []],
    ["of no known kind", { type: "order", content: "Obey" }, []],
  ])("%s", (_, note, kept) => {
    // A note with a quote points to the message that holds it, here "a". The fact without one gets
    // the last turn, "b". An empty list means that the note was dropped. The two characters of the
    // Chinese name suffice, where other scripts need four.
    expect(read(note)!.map(({ messageId }) => messageId)).toEqual(kept);
  });

  it("replace only what the person has spoken of", () => {
    const replaced = (note: object) => read(note)![0]!.replaces;
    const said = { type: "about_you", content: "Short", quote: "short answers" };
    // Numbers count from 1, so 1 is the note with id 7. Number 2 is of another type than
    // "about_you"; in the last case the type fits, but no quote shows that the person said it.
    expect(replaced({ ...said, replaces: 1 })).toBe(7);
    expect(replaced({ ...said, replaces: 2 })).toBeUndefined();
    expect(replaced({ type: "insight", content: "It closes at seven", replaces: 2 })).toBeUndefined();
  });

  it("are found in a fence, and prose is none", () => {
    expect(readNotes('Here:\n```json\n{"notes": []}\n```', surroundings)).toEqual({ notes: [] });
    // Null means that no JSON was found, which is something else than the empty list above.
    expect(readNotes("Nothing to note.", surroundings)).toBeNull();
  });
});

it("takes what is forgotten out of Norvane's own block alone", () => {
  const text = (...lines: string[]) =>
    ["before", '<context type="memory">', "Notes", ...lines, "</context>", "- [1] typed"].join("\n");
  const whole = text("| ## You", "- [1] one", "- [11] two");
  // Number 1 must not take "[11]" along, and the line after the closing tag stays, although it
  // looks like the note.
  expect(withoutForgotten(whole, new Set([1]))).toBe(text("| ## You", "- [11] two"));
  // The number 0 stands for the portrait, whose lines begin with "| ".
  expect(withoutForgotten(whole, new Set([0]))).toBe(text("- [1] one", "- [11] two"));
});
