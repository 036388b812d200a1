/*
 * Both tools hand their input straight back as the result, so nothing is translated or voiced
 * here: the agent writes the words into its call, and the call is what can be shown.
 */
import { z } from "zod";
import type { Tool } from "../contracts.ts";

const translation = z.object({
  text: z.string().min(1).describe("As it was"),
  language: z.string().min(1).describe("Into which you translate"),
  translation: z.string().min(1).describe("Your own words"),
});

const speech = z.object({ text: z.string().min(1).max(600) });

/** What a child's first agent can do besides drawing: each is one step that can be seen. */
export const labTools = [
  {
    name: "lab_translate",
    description: "Shows a translation of yours in the agent lab.",
    input: translation,
    // Nothing is changed, so the access is a mere reading. In the result, text holds the
    // translation, while the original stays in the input alone.
    access: () => [{ kind: "object", name: "lab", writes: false }],
    run: async ({ translation: text, language }) => ({ success: true, data: { text, language } }),
  } satisfies Tool<z.infer<typeof translation>>,
  {
    name: "lab_speak",
    description: "Reads a short text aloud in the agent lab.",
    input: speech,
    access: () => [{ kind: "object", name: "lab", writes: false }],
    run: async ({ text }) => ({ success: true, data: { text } }),
  } satisfies Tool<z.infer<typeof speech>>,
] as Tool[];
