import { expect, it } from "vitest";
import { SERVICE_ANSWER_HEADER } from "#protocol/api/llm.ts";
import { asModelFailure } from "./failures.ts";
import { type Part, refusedPart } from "./spared.ts";

const headers = { [SERVICE_ANSWER_HEADER]: "1" };

/** Refusals as services and servers at home say them. */
it.each<[status: number, message: string, part: Part | undefined]>([
  [400, "System role not supported", "system"],
  [400, "Developer instruction is not enabled for models/gemma-3-27b-it", "system"],
  [500, "Conversation roles must alternate user/assistant/user/assistant/...", "system"],
  [400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set', "tools"],
  [404, "No endpoints found that support tool use.", "tools"],
  [400, "registry.ollama.ai/library/gemma3:latest does not support tools", "tools"],
  [500, "tools param requires --jinja flag", "tools"],
  [400, "Invalid content type. image_url is only supported by certain models.", "pictures"],
  [404, "No endpoints found that support image input", "pictures"],
  [400, "Unsupported value: 'reasoning.effort' does not support 'max' with this model.", "effort"],
  // with these something else is wrong, and it may be right the next time
  [400, "Invalid schema for function 'a__search': 'format' is not allowed", undefined],
  [400, "messages.3.content.0.image: the image exceeds 5 MB", undefined],
  [429, "Rate limit reached for system messages: not supported", undefined],
  [503, "The reasoning service is overloaded", undefined],
])("a %i with %j is cured by leaving out: %s", (statusCode, message, part) => {
  const responseBody = JSON.stringify({ error: { message } });
  const failure = asModelFailure(
    Object.assign(new Error(), { statusCode, responseBody, responseHeaders: headers }),
  );
  const all = new Set<Part>(["system", "tools", "pictures", "effort"]);
  expect(refusedPart(failure, all)).toBe(part);
  expect(refusedPart(failure, new Set())).toBeUndefined();
});
