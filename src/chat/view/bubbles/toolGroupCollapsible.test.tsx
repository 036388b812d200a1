/*
 * Renders BlockTimeline from hand-made blocks and compares all of its text, so the summary and the
 * note after it are checked in one string, with no blank between them. wordsOf wraps the blocks in
 * one assistant message; unless isLive is set, a call without a result counts as interrupted. The
 * expected words are the Chinese ones, and the chat texts are loaded before the tests run.
 */
import { render } from "@testing-library/react";
import { beforeAll, expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { BlockTimeline, resultsById } from "./blockTimeline.tsx";

beforeAll(() => loadTexts(["chat"]));

const ENDS = {
  read: { success: true, data: { content: "a" } },
  missing: { success: false, error: "no such file", error_kind: "resource_not_found" },
  stopped: { success: false, error: "Stopped by the user.", error_kind: "aborted_by_user" },
  unanswered: undefined,
};

// Once a file was read, only the files read are counted and no failure is mentioned. With none
// read, the line counts the steps instead, and one failure among them outweighs a stop.
test.each<[(keyof typeof ENDS)[], string]>([
  [["read", "read", "read"], "读取了 3 个文件"],
  [["read", "missing", "stopped", "unanswered"], "读取了 1 个文件"],
  [["stopped", "missing"], "2 步失败"],
  [["stopped", "unanswered"], "2 步已中断"],
])("a line for several steps counts what was read: %s", (ends, words) => {
  const blocks = ends.flatMap((end, place): ContentBlock[] => {
    const id = `call${place}`;
    const answer = ENDS[end];
    const call = { type: "tool_use", id, name: "read_file", input: { path: "a" } } as const;
    if (!answer) return [call];
    const content = JSON.stringify(answer);
    return [call, { type: "tool_result", tool_use_id: id, content, is_error: !answer.success }];
  });
  expect(wordsOf(blocks)).toBe(words);
});

test("a line says once what the agent does with a command, also before it is known with which", () => {
  const call = { type: "tool_use", id: "c", name: "read_terminal", input: {} } as const;
  const content = JSON.stringify({ success: true, data: { command: "npm test" } });
  expect(wordsOf([call])).toBe("读取命令输出已中断");
  expect(wordsOf([call, { type: "tool_result", tool_use_id: "c", content }])).toBe("读取命令输出npm test");
});

test("files for which the person is asked have not been read yet", () => {
  const call = (id: string) => ({ type: "tool_use", id, name: "read_file", input: { path: id } }) as const;
  const pending = { toolCallId: "a" } as never;
  useChatStore.setState({ pendingAskUserBySessionId: { s: pending } });
  // Both calls are under way, which would otherwise count as reading two files. The question about
  // "a" takes both out of that count, so the line falls back to the number of steps.
  expect(wordsOf([call("a"), call("b")], true)).toBe("2 步等待你的决定");
  // The store outlives a test, so the question has to be taken out again.
  useChatStore.setState({ pendingAskUserBySessionId: {} });
});

function wordsOf(content_blocks_json: ContentBlock[], isLive = false) {
  const message = { id: "m", role: "assistant", created_at: "", content_blocks_json } as ChatMessage;
  const blocks = [blocksOf(message)];
  const { container } = render(
    <BlockTimeline
      messages={[message]}
      blocks={blocks}
      results={resultsById(blocks)}
      sessionId="s"
      tabScopeKey={null}
      isLive={isLive}
    />,
  );
  return container.textContent;
}
