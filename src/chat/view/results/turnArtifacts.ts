import {
  type ContentBlock,
  isBlock,
  type ToolResultBlock,
  type ToolUseBlock,
} from "#protocol/agent/messages.ts";
import { RESOURCE_ALIASES } from "#protocol/api/resource.ts";
import { readJson } from "#protocol/values.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import { getToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { fileNameOf, isAbsolutePath, normalizeSlashPath } from "#src/services/paths.ts";
import { isStopped } from "../tools/useToolCall.ts";
import { linkTo, richContentDisplayName, type Payload } from "./resultLink.ts";

export type ArtifactKind = "document" | "table" | "resource" | "file" | "storedFile" | "widget";

/** Something that a turn has made and that people open. */
export interface TurnArtifact {
  /** A mark of the place to which it leads; whatever leads to the same place has the same one. */
  key: string;
  kind: ArtifactKind;
  title: string;
  /** What leads to a resource or a stored file. */
  href?: string;
  /** The path of a file on the computer where the agent works: whole, or from its folder. */
  path?: string;
  fileSize?: number;
  /** Who made the result, where the agent has handed the work out. */
  sourceSubagentName?: string;
  /** The message in which a widget stands. */
  sourceMessageId?: string;
}

export interface TurnArtifacts {
  /** Results to look at apart from the answer itself, what one reads first ahead of code. */
  own: readonly TurnArtifact[];
  /** All results, with what shows within the answer. */
  all: readonly TurnArtifact[];
}

/** What the messages of one turn have made. `folder` is the one in which the agent works. */
export function artifactsOfTurn(messages: readonly ChatMessage[], folder: string | undefined): TurnArtifacts {
  const found = new Map<string, TurnArtifact>();
  const changed = messages.flatMap(({ diff_summary }) => diff_summary?.files ?? []);
  const add = (artifact: TurnArtifact | null) => {
    const { path } = artifact ?? {};
    // the workspace may lie in another folder by now, or on another device
    const whole = path && changed.find(({ file }) => normalizeSlashPath(file).endsWith(`/${path}`))?.file;
    addTurnArtifact(found, artifact && whole ? { ...artifact, path: whole } : artifact, folder);
  };
  const entries = messages.flatMap((message) => blocksOf(message).map(({ block }) => ({ block, message })));
  const results = new Map(
    entries.flatMap(({ block }) => (isBlock(block, "tool_result") ? [[block.tool_use_id, block]] : [])),
  );
  for (const { block, message } of entries) {
    const result = "id" in block ? results.get(String(block.id)) : undefined;
    if (isBlock(block, "tool_use")) collectToolUseArtifacts(block, result, message.id).forEach(add);
    else if (block.type === "norvane_rich_content" || block.type === "rich_content") {
      const fields = block as unknown as Payload;
      const payload = isRecord(fields["payload"]) ? { ...fields, ...fields["payload"] } : fields;
      add(richContentToArtifact(payload, message.id));
    }
  }
  // commands write files, too
  const made = new Set<string>();
  for (const { file, status } of changed) {
    const key = keyOfFile(file, folder);
    if (status === "added") made.add(key);
    // a change of code is read line by line, from the turn's footer
    if (status === "deleted" || (isCode(file) && !made.has(key))) found.delete(key);
    else if (LOCK_FILE.test(file)) continue;
    else add(fileArtifact(file));
  }
  const all = [...found.values()];
  return { all, own: all.filter(({ kind }) => kind !== "widget").sort((a, b) => rankOf(a) - rankOf(b)) };
}

/** What earlier turns have made, the latest first, without what this one shows. */
export function earlierArtifacts(
  earlier: readonly TurnArtifacts[],
  shown: readonly TurnArtifact[],
): TurnArtifact[] {
  const known = new Set(shown.map(({ key }) => key));
  return earlier
    .flatMap(({ all }) => all)
    .reverse()
    .filter(({ key }) => !known.has(key) && known.add(key));
}

function addTurnArtifact(
  found: Map<string, TurnArtifact>,
  artifact: TurnArtifact | null,
  folder: string | undefined,
): void {
  if (!artifact) return;
  const key = artifact.path ? keyOfFile(artifact.path, folder) : artifact.key;
  // whoever names it later may know more
  found.set(key, { ...artifact, ...found.get(key), key });
}

/** Names of files that package managers write for themselves. */
const LOCK_FILE = /(?:^|[\\/])(?:package-lock\.json|pnpm-lock\.yaml|go\.sum|[^\\/]+\.lock)$/;

const keyOfFile = (path: string, folder: string | undefined) =>
  `file:${normalizeSlashPath(isAbsolutePath(path) || !folder ? path : `${folder}/${path}`)}`;

const rankOf = ({ kind, title }: TurnArtifact) => (kind !== "file" ? 0 : isCode(title) ? 2 : 1);

/** What people write programs and pages with; texts and lists of data are for reading. */
const isCode = (path: string) =>
  !["plaintext", "markdown", "restructuredtext", "html"].includes(resolveCodeLanguage(path));

function collectToolUseArtifacts(
  { id, name, input }: ToolUseBlock,
  result: ToolResultBlock | undefined,
  messageId: string,
): (TurnArtifact | null)[] {
  if (!result || result.is_error) return [];
  if (name === "show_widget") return [widgetArtifact({ ...input, widget_id: id }, messageId)];
  return name === "agent" ? collectSubagentDeliverableArtifacts(result) : [];
}

/** What subagents have made: each one's answer ends with a list of it. */
function collectSubagentDeliverableArtifacts({ content }: ToolResultBlock): (TurnArtifact | null)[] {
  if (!content.includes(DELIVERABLES)) return [];
  const answer = readJson(content);
  const data = isRecord(answer) && isRecord(answer["data"]) ? answer["data"] : {};
  const agents = Array.isArray(data["agents"]) ? data["agents"].filter(isRecord) : [];
  return agents.flatMap((agent) =>
    parseSubagentDeliverables(text(agent["answer"]) ?? "").map((record) =>
      deliverableToArtifact(record, text(agent["label"])),
    ),
  );
}

/**
 * Whether a turn has changed documents, tables or decks, also by its subagents. A call that failed has changed nothing;
 * one that was stopped may have.
 */
export function hasChangedRecords(blocks: readonly ContentBlock[]): boolean {
  const failed = new Set(
    blocks.flatMap((block) =>
      isBlock(block, "tool_result") && block.is_error && !isStopped(block) ? block.tool_use_id : [],
    ),
  );
  return blocks.some((block) =>
    isBlock(block, "tool_use")
      ? !failed.has(block.id) && getToolCardDefinition(block.name)?.changesRecords
      : isBlock(block, "tool_result") && bringsRecords(block),
  );
}

/** Whether subagents hand over documents, tables or decks in it. */
const bringsRecords = (result: ToolResultBlock): boolean =>
  collectSubagentDeliverableArtifacts(result).some(
    (artifact) => artifact && ["document", "table", "resource"].includes(artifact.kind),
  );

const DELIVERABLES = "norvane-subagent-deliverables";
const [OPENING, CLOSING] = [`<${DELIVERABLES}>`, `</${DELIVERABLES}>`];

export function parseSubagentDeliverables(words: string): Payload[] {
  const records: Payload[] = [];
  for (let at = words.indexOf(OPENING); at >= 0; at = words.indexOf(OPENING, at)) {
    const end = words.indexOf(CLOSING, at);
    if (end < 0) break;
    const list = readJson(words.slice(at + OPENING.length, end));
    if (Array.isArray(list)) records.push(...list.filter(isRecord));
    at = end;
  }
  return records;
}

function deliverableToArtifact(record: Payload, subagent: string | undefined): TurnArtifact | null {
  // its widgets stand in a conversation that only its own tab shows
  const artifact = richContentToArtifact({ kind: "file", ...record }, "");
  return artifact && artifact.kind !== "widget"
    ? { ...artifact, ...(subagent?.trim() && { sourceSubagentName: subagent.trim() }) }
    : null;
}

/**
 * Something that an agent has made; nothing for what is no resource of Norvane, and for pictures and plans, which show
 * by themselves.
 */
function richContentToArtifact(payload: Payload, messageId: string): TurnArtifact | null {
  const { kind, artifact_kind: artifact, file_size: size } = payload;
  if (kind === "widget" || "widget_id" in payload) return widgetArtifact(payload, messageId);
  if (kind !== "file" && kind !== "resource_ref") return null;
  const fileSize = typeof size === "number" && Number.isFinite(size) ? { fileSize: size } : {};
  const path = artifact === "local_file" && text(payload["relative_path"])?.trim();
  if (path) return { ...fileArtifact(path), ...fileSize };
  const href = linkTo(payload);
  if (!href) return null;
  const { type, id } = parseResourcePointer(href);
  const resource = RESOURCE_ALIASES[type ?? ""] ?? type ?? "";
  const title = richContentDisplayName(payload);
  return { key: `${resource}:${id}`, kind: KINDS[resource] ?? "resource", title, href, ...fileSize };
}

const KINDS: Partial<Record<string, ArtifactKind>> = {
  kivdoc: "document",
  kivdata: "table",
  file: "storedFile",
};

const fileArtifact = (path: string): TurnArtifact => ({
  key: path,
  kind: "file",
  title: fileNameOf(path),
  path,
});

function widgetArtifact(payload: Payload, sourceMessageId: string): TurnArtifact | null {
  const widgetId = text(payload["widget_id"]);
  // one that is still being drawn
  if (!widgetId || widgetId.startsWith("pending:")) return null;
  const title = text(payload["title"]) ?? text(payload["summary"]) ?? "";
  return { key: `widget:${widgetId}`, kind: "widget", title, sourceMessageId };
}
