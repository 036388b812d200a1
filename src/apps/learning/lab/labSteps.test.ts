/*
 * A single conversation of two turns is run through labSteps, and the kind, words, capability and
 * open state of each resulting step are compared in order.
 */
import { expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { labSteps } from "./labSteps.ts";

/**
 * One id serves for all messages because labSteps makes its keys from the places of blocks.
 */
const message = (role: "user" | "assistant", ...blocks: ContentBlock[]) => ({
  id: "m",
  role,
  content_blocks_json: blocks,
});
const says = (text: string): ContentBlock => ({ type: "text", text });
const calls = (id: string, name: string, input = {}): ContentBlock => ({ type: "tool_use", id, name, input });

test("a child sees what the agent did since they asked, in its order", () => {
  const steps = labSteps([
    message("user", says("Say hello")),
    message("assistant", says("Hello")),
    message("user", says("Draw a cat and say its name in English")),
    message(
      "assistant",
      { type: "thinking", thinking: "A cat…" },
      says("First I translate."),
      calls("1", "lab_translate", { text: "猫" }),
    ),
    message("user", {
      type: "tool_result",
      tool_use_id: "1",
      content: '{"success":true,"data":{"text":"cat"}}',
      is_error: false,
    }),
    message("assistant", calls("2", "show_widget", { title: "A cat" })),
  ]);
  // The greeting is gone, as it came before the last question. The text counts as a decision
  // because a call follows it, and only the second call is open, having no result.
  expect(steps.map(({ kind, words, capability, isOpen }) => [kind, words, capability, isOpen])).toEqual([
    ["think", "A cat…", undefined, undefined],
    ["decide", "First I translate.", undefined, undefined],
    ["call", "猫", "translate", false],
    ["result", "cat", "translate", undefined],
    ["call", "A cat", "image", true],
  ]);
});
