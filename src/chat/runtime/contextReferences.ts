import type { ContentBlock } from "#protocol/agent/messages.ts";
import { SHARED_MATERIAL } from "#protocol/agent/sharedTask.ts";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { ComposerContextRef } from "./types.ts";

/**
 * What a person points the agent to: a reference in the composer, a block in the message. One table says for both
 * ways which of the block's fields stands where.
 */
interface Kind {
  /** The field of the block that names the thing; a block without it refers to nothing. */
  id: string;
  /** Fields of the block, by their names in the reference's `meta`. */
  meta?: Readonly<Record<string, string>>;
}

const PAGE = { url: "url", pageTitle: "page_title" };
const CODE = { rootPath: "root_path", language: "language" };

const KINDS: Partial<Record<string, Kind>> = {
  table: {
    id: "table_id",
    meta: {
      record_ids: "record_ids",
      field_ids: "field_ids",
      view_id: "view_id",
      view_shows: "view_shows",
    },
  },
  table_selection: { id: "table_id", meta: { record_ids: "record_ids", field_ids: "field_ids" } },
  field: { id: "field_id", meta: { tableId: "table_id" } },
  document: { id: "doc_id", meta: { block_ids: "block_ids", full_text: "full_text" } },
  doc_selection: { id: "doc_id", meta: { block_ids: "block_ids", full_text: "full_text" } },
  code_file: { id: "file_path", meta: CODE },
  code_selection: { id: "file_path", meta: { ...CODE, startLine: "start_line", endLine: "end_line" } },
  web_selection: { id: "url", meta: PAGE },
  webpage: { id: "url", meta: { ...PAGE, favicon: "favicon" } },
  web_annotation: {
    id: "url",
    meta: {
      ...PAGE,
      favicon: "favicon",
      annotationId: "annotation_id",
      selection: "selection",
      rect: "rect",
      dom: "dom",
      contentSnapshot: "content_snapshot",
      screenshotAttachmentId: "screenshot_attachment_id",
      screenshotFilename: "screenshot_filename",
    },
  },
  slide: { id: "slide_id", meta: { ppt_selection: "ppt_selection" } },
  mcp_server: { id: "connection_id", meta: { serverName: "server_name", sourceLabel: "source_label" } },
  conversation_reference: {
    id: "session_id",
    meta: {
      rawBlock: "raw_block",
      messageCount: "message_count",
      lastActivityLabel: "last_activity_label",
      organizationId: "organization_id",
    },
  },
  group_message: { id: "message_ref", meta: { text: "messages", note: "note" } },
  folder: { id: "folder_path", meta: { kind: "kind", source: "source" } },
  plan: { id: "plan_name", meta: { planRef: "plan_ref", text: "plan_text" } },
  file: { id: "file_id" },
  [SHARED_MATERIAL]: { id: "href" },
  memo: { id: "memo_id" },
  whiteboard: { id: "canvas_id" },
  tracker: { id: "tracker_id" },
  agenda_event: { id: "event_id" },
  video: { id: "video_id" },
  site: { id: "site_id" },
  phone_device: { id: "phone_id" },
  desktop_device: { id: "desktop_id" },
  terminal_session: { id: "terminal_id" },
};

/** What a field must hold to count; most hold a text. */
const isNumber = (value: unknown) => typeof value === "number";
const isGiven = (value: unknown) => value !== undefined && value !== null;
const VALUES: Partial<Record<string, (value: unknown) => boolean>> = {
  start_line: isNumber,
  end_line: isNumber,
  message_count: isNumber,
  selection: isRecord,
  plan_ref: isRecord,
  rect: isRecord,
  dom: isRecord,
  content_snapshot: isRecord,
  record_ids: isGiven,
  field_ids: isGiven,
  block_ids: isGiven,
  full_text: isGiven,
  ppt_selection: isGiven,
};

/** The block for something that a message refers to; nothing for a kind that messages don't carry. */
export function blockFromContextRef(ref: ComposerContextRef): ContentBlock | null {
  const kind = KINDS[ref.type];
  if (!kind) return null;
  const fields = Object.entries(kind.meta ?? {}).map(([name, field]) => [field, ref.meta?.[name]]);
  return withoutAbsent({
    type: ref.type,
    label: ref.label,
    space_id: ref.spaceId,
    space_name: ref.spaceName,
    preview: ref.preview,
    ...Object.fromEntries(fields),
    [kind.id]: ref.resourceId,
  }) as ContentBlock;
}

/** What a block refers to; nothing for one that refers to nothing, or isn't a reference. */
export function contextRefFromBlock(block: ContentBlock): ComposerContextRef | null {
  const kind = KINDS[block.type];
  const fields = block as Record<string, unknown>;
  // a field may stand in a list, and is nothing without its table
  const isField = block.type === "field";
  const resourceId = (isField && strings(fields.field_ids).find(Boolean)) || (kind && text(fields[kind.id]));
  if (!kind || !resourceId || (isField && !text(fields.table_id))) return null;
  const label = contextRefLabel(block) || resourceId;
  const known = Object.entries(kind.meta ?? {}).filter(([, field]) => (VALUES[field] ?? text)(fields[field]));
  const meta = Object.fromEntries(known.map(([name, field]) => [name, fields[field]]));
  if (block.type === "mcp_server") meta.serverName = label;
  return {
    id: `${block.type}:${resourceId}`,
    type: block.type,
    resourceId,
    label,
    ...withoutAbsent({
      spaceId: text(fields.space_id),
      spaceName: text(fields.space_name),
      preview: text(fields.preview),
    }),
    ...(Object.keys(meta).length > 0 && { meta }),
  };
}

/** How a message names what it refers to. */
export function contextRefLabel(block: ContentBlock): string {
  const fields = block as Record<string, unknown>;
  const own = text(fields.label) ?? text(fields.preview)?.split("\n")[0] ?? "";
  const file = text(fields.file_path)?.split(/[\\/]/).at(-1);
  if (block.type === "code_selection" && file && fields.start_line && fields.end_line)
    return `${file}:${fields.start_line}-${fields.end_line}`;
  if (block.type === "plan") return text(fields.plan_name) ?? file ?? own;
  if (block.type === "mcp_server") return text(fields.server_name) ?? own;
  return file ?? own;
}

const withoutAbsent = (fields: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== null));
