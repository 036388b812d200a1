/*
 * Turns the conversation of a subagent into what its parent gets: an answer, a one-line summary
 * and a list of what was made. The answer and the summary both start from the last words said
 * since the last real request. The list joins file changes from the recorded steps with rich
 * content from the messages, and answerOf appends it between tags.
 */
import { basename, relative, sep } from "node:path";
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import type { SubagentRun } from "#protocol/agent/subagents.ts";
import { shorten } from "#protocol/shorten.ts";
import { joinChanges } from "../fileHistory/fileHistory.ts";
import type { FileStep } from "../fileHistory/steps.ts";
import { MAX_SUBAGENT_ANSWER } from "./constants.ts";

/** What a subagent has made, as its parent's conversation shows it. */
type Deliverable = Record<string, unknown>;

const TAG = "norvane-subagent-deliverables";
const MAX_DELIVERABLES = 50;
const SUMMARY_LENGTH = 200;

/** What a subagent answers to whoever has handed it the work. */
export function answerOf(run: SubagentRun, messages: readonly StoredMessage[], made: readonly Deliverable[]) {
  const words = lastWords(messages);
  const answer = shorten(words, MAX_SUBAGENT_ANSWER);
  // Only a failed run puts its summary in front, and an empty answer then leaves the failure
  // alone.
  const failure = run.status === "failed" && run.summary;
  return [
    failure && (answer ? `${failure}\nIts last words before that:` : failure),
    // whatever it quotes is no list of ours
    answer.replaceAll(`<${TAG}>`, "").replaceAll(`</${TAG}>`, ""),
    made.length > 0 && `<${TAG}>${JSON.stringify(made.slice(0, MAX_DELIVERABLES))}</${TAG}>`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** The first line of a subagent's answer, without marks of Markdown. */
export function summaryOf(messages: readonly StoredMessage[]): string {
  // From "## **Done**" this makes "Done". Lines that are empty without their marks are passed
  // over.
  const [line = ""] = lastWords(messages)
    .split("\n")
    .map((each) =>
      each
        .replace(/^[#>*\-\s]+/, "")
        .replaceAll(/[*`]/g, "")
        .trim(),
    )
    .filter(Boolean);
  return shorten(line, SUMMARY_LENGTH);
}

function lastWords(messages: readonly StoredMessage[]): string {
  // User messages with triggered_by don't count as a request. If there is no request at all, the
  // index is -1 and the search covers the whole conversation.
  const asked = messages.findLastIndex(({ role, metadata }) => role === "user" && !metadata?.triggered_by);
  const said = messages
    .slice(asked + 1)
    .findLast(({ role, content }) => role === "assistant" && content?.trim());
  return said?.content?.trim() ?? "";
}

/** Files that it has written and not deleted, and whatever else it has handed over. */
export function deliverablesOf(
  ids: readonly string[],
  {
    steps,
    messages,
    folder,
  }: { steps: readonly FileStep[]; messages: readonly StoredMessage[]; folder: string },
): Deliverable[] {
  const own = steps.filter(({ subagentRunId }) => subagentRunId && ids.includes(subagentRunId));
  // Steps are joined folder by folder, so a file written three times is listed once, and one that
  // ended up deleted has no after and drops out.
  const files = [...Map.groupBy(own, (step) => step.folder)].flatMap(([root, all]) =>
    joinChanges(all)
      .filter(({ after }) => after)
      .map(({ path }) => ({
        artifact_kind: "local_file",
        relative_path: pathFrom(folder, `${root}${sep}${path}`),
        filename: basename(path),
      })),
  );
  // Local files in rich content are left out here, as the steps already tell which files there
  // are.
  const others = messages
    .flatMap(({ content_blocks_json: blocks = [] }) => blocks)
    .flatMap((block) => (isBlock(block, "norvane_rich_content") ? [block.payload] : []))
    .filter(({ artifact_kind: kind }) => kind !== "local_file");
  return [...files, ...others];
}

function pathFrom(folder: string, path: string): string {
  const way = relative(folder, path);
  // In folder /w, /w/src/a.ts becomes src/a.ts, while /x/b.ts lies outside and keeps its whole
  // path.
  return way.startsWith("..") ? path : way;
}
