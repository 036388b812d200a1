import { expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { answerOf } from "./answers.ts";
import { toolResultIn, toolUseIn } from "./serviceCalls.ts";
import { readAnswer } from "./useToolCall.ts";
import { decodeWebSearchResult } from "./webResults.ts";

const block = (fields: object) => fields as ContentBlock;
const answer = (fields: object) =>
  readAnswer(toolResultIn(block({ tool_use_id: "s1", ...fields })), undefined);

test("what a model's service has done itself reads like any other call", () => {
  expect(toolUseIn(block({ type: "server_tool_use", id: "s1", input: { query: "boats" } }))).toMatchObject({
    type: "tool_use",
    name: "web_search",
    input: { query: "boats" },
  });
  const asked = toolUseIn(block({ type: "mcp_tool_use", id: "m1", name: "list", server_name: "shop" }));
  expect(asked).toMatchObject({ name: "shop__list", input: {} });
  expect(toolUseIn(block({ type: "text", text: "web_search" }))).toBeUndefined();

  const found = answer({
    type: "web_search_tool_result",
    content: [{ type: "web_search_result", url: "https://example.com/boats", title: "Boats" }],
  });
  expect(decodeWebSearchResult(answerOf(found.data!))).toEqual([
    { title: "Boats", url: "https://example.com/boats", snippet: "" },
  ]);
  const refused = { type: "web_search_tool_result_error", error_code: "max_uses_exceeded" };
  expect(answer({ type: "web_search_tool_result", content: refused }).error?.message).toBe(
    "max_uses_exceeded",
  );
  const said = { type: "mcp_tool_result", content: [{ type: "text", text: "Two boats" }] };
  expect(answer(said).data).toEqual({ text: "Two boats" });
  expect(answer({ ...said, is_error: true }).error?.message).toBe("Two boats");
});
