import type { Lasting } from "#protocol/agent/compaction.ts";
import { isBlock, isQuestion, type StoredMessage } from "#protocol/agent/messages.ts";
import { shorten } from "#protocol/shorten.ts";
import { deriveTodoState } from "#protocol/agent/todo.ts";
import { describeTodos } from "../tools/result.ts";

/** How many letters of one of the person's requests are kept: a plan fits, a pasted file doesn't. */
const MAX_REQUEST = 6_000;
const MAX_FILES = 50;

/** `upTo` is the last message that the summary stands for. */
export function lastingOf(
  messages: readonly StoredMessage[],
  upTo: string,
  atWork: readonly string[],
  /** The room for what the person has asked, in letters. */
  room: number,
): Lasting {
  const summarized = messages.slice(0, messages.findIndex(({ id }) => id === upTo) + 1);
  const asked = summarized.findLast(isQuestion);
  const requests = requestsIn(summarized, room);
  const tasks = deriveTodoState(messages).activeTodos;
  const files = changedFiles(messages);
  return {
    ...(asked?.content && { latest_request: shorten(asked.content, MAX_REQUEST) }),
    ...(requests.length > 0 && { requests }),
    ...(tasks.length > 0 && { open_tasks: tasks }),
    ...(files.length > 0 && { changed_files: files }),
    ...(atWork.length > 0 && { at_work: [...atWork] }),
  };
}

/** The first one names the task; of the others the newest, as many as fit. */
function requestsIn(messages: readonly StoredMessage[], room: number): string[] {
  const [first = "", ...later] = messages
    .filter(isQuestion)
    .map((message) => lastingWords(message, Math.min(MAX_REQUEST, room / 2)))
    .filter(Boolean);
  let left = room - first.length;
  const newest = later.toReversed().filter((text) => (left -= text.length) >= 0);
  return first ? [first, ...newest.toReversed()] : [];
}

/**
 * What lasts of a message, with the plan and the places of files that came along; the surroundings and notes come anew
 * with the next message.
 */
function lastingWords({ content = "", metadata }: StoredMessage, most: number): string {
  const text = String(metadata?.model_text ?? content)
    .replace(/^<context type="(surroundings|memory)">\n[^]*?\n<\/context>\s*/gm, "")
    .trim();
  if (text.length <= most || text === content.trim()) return shorten(text, most);
  // what the person has typed stands at the end
  const own = shorten(content, most / 2);
  return `${shorten(text, most - own.length)}\n\n${own}`;
}

/** What outlasts a compaction, as the model reads it behind the summary. */
export function describeLasting(lasting: Lasting): string {
  const { latest_request: latest = "", open_tasks, changed_files, at_work } = lasting;
  const { requests = latest ? [latest] : [] } = lasting;
  const parts: [title: string, text: string | undefined][] = [
    [
      "What the person has asked, word for word, the first request and the newest ones:",
      requests.join("\n\n---\n\n"),
    ],
    ["The list of tasks as it stands:", open_tasks && describeTodos(open_tasks)],
    ["Files changed so far, the latest first:", changed_files?.join("\n")],
    ["Still at work in the background:", at_work?.join("\n")],
  ];
  return parts.flatMap(([title, text]) => (text ? [`${title}\n${text}`] : [])).join("\n\n");
}

const CHANGING = ["write_file", "edit_file"];

/** The files that turns have noted as changed, also by commands, and those of the turn under way. */
function changedFiles(messages: readonly StoredMessage[]): string[] {
  const files = new Set<string>();
  const note = (path: string, isDeleted: boolean) => {
    files.delete(path);
    if (!isDeleted) files.add(path);
  };
  for (const { content_blocks_json: blocks = [], diff_summary } of messages) {
    for (const { file, status } of diff_summary?.files ?? []) note(file, status === "deleted");
    for (const call of blocks) {
      if (!isBlock(call, "tool_use") || ![...CHANGING, "delete_file"].includes(call.name)) continue;
      const result = blocks.find((one) => isBlock(one, "tool_result") && one.tool_use_id === call.id);
      const path = result && isBlock(result, "tool_result") && !result.is_error && pathIn(result.content);
      if (path) note(path, call.name === "delete_file");
    }
  }
  return [...files].toReversed().slice(0, MAX_FILES);
}

/** Where the file of a call really lies: calls name it in many ways. */
function pathIn(result: string): string | undefined {
  try {
    const { path } = JSON.parse(result).data;
    return typeof path === "string" ? path : undefined;
  } catch {
    return undefined;
  }
}
