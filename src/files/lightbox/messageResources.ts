/*
 * Turns a message's attachments and content blocks into one list of things for the lightbox. Each
 * block is read by its type into a picture, a file or a widget, and whatever has no address or
 * nothing to draw becomes undefined and is dropped at the end. The ids are built from the message,
 * the block's index or the stored file, so reading the same message again gives the same ids and a
 * gallery can find its place.
 */
import { isBlock, type MessageAttachment } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { fileNameFromUrl, resolvePreviewKind } from "../previewKinds.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";

/** Whatever a message holds that can be looked at, in its order. */
export function lightboxResourcesOf(message: ChatMessage): LightboxResource[] {
  // Attachments come before all blocks, whatever the blocks hold.
  const attached = (message.attachments_json ?? []).map((one) => resourceFromAttachment(one, message.id));
  const entries = blocksOf(message);
  // what was refused or stopped while it was drawn is nothing to look at
  const failed = entries.flatMap(({ block }) =>
    isBlock(block, "tool_result") && block.is_error ? [block.tool_use_id] : [],
  );
  // A refused call is replaced by undefined and not filtered out first. Each block carries its own
  // index, so the ids of the others don't depend on what is dropped.
  const blocks = entries.map(({ block, index }) =>
    isBlock(block, "tool_use") && failed.includes(block.id)
      ? undefined
      : lightboxResourceFromBlock(block, message.id, index),
  );
  return [...attached, ...blocks].filter((resource) => resource !== undefined);
}

/** A file that went with a message. */
export function resourceFromAttachment(
  { type, filename, mime_type: mimeType, size, file_id: fileId, url, preview_url }: MessageAttachment,
  messageId: string,
): LightboxResource | undefined {
  // The first address that isn't empty wins; one built from the file id is the last resort.
  const address = url || preview_url || (fileId && storedAddress(fileId));
  if (!address) return undefined;
  const given = type === "image" || type === "video" ? type : "file";
  // The MIME type and name know more than the attachment's own type, which only decides when they
  // give no kind.
  const kind = resolvePreviewKind({ mimeType, filename })?.previewKind ?? given;
  // The same stored file keeps its id when its address changes; only without a file id does the
  // address serve.
  const id = `att:${fileId || address}`;
  return { id, kind, url: address, name: filename, mimeType, size, sourceMessageId: messageId, fileId };
}

type Fields = Readonly<Record<string, unknown>>;

/** What shows of a block in large; nothing for words, tools, and widgets that aren't there yet. */
export function lightboxResourceFromBlock(
  block: object,
  messageId: string,
  index: number,
): LightboxResource | undefined {
  const fields = block as Fields;
  const { type, payload, input } = fields;
  const own = `${messageId}:blk:${index}`;
  if (type === "image" || type === "video") return pictureFrom(fields, type, own, messageId);
  if (type === "file") return fileFrom(fields, own, messageId);
  // A call of the widget tool holds the widget in its input. The call's own id is set last and so
  // replaces any widget id the input may bring.
  if (fields["name"] === "show_widget" && isRecord(input))
    return widgetFrom({ ...input, widget_id: fields["id"] }, messageId);
  if (type !== "rich_content" && type !== "norvane_rich_content") return undefined;

  const isWrapped = type === "norvane_rich_content" && isRecord(payload);
  // In the wrapped form the address and the rest lie in the payload, while kind and summary stand
  // outside. They are set last and win over fields of the same name inside. The other form has all
  // of it on one level.
  const content = isWrapped ? { ...payload, kind: fields["kind"], summary: fields["summary"] } : fields;
  if (content["kind"] === "widget") return widgetFrom(content, messageId);
  return handedOver(content, `${messageId}:rich:${index}`, messageId);
}

function pictureFrom(
  fields: Fields,
  kind: "image" | "video",
  id: string,
  sourceMessageId: string,
): LightboxResource | undefined {
  const url = displayAddress(fields);
  if (!url) return undefined;
  const name = text(fields["filename"]) ?? (fileNameFromUrl(url) || kind);
  return { id, kind, url, name, ...factsOf(fields), sourceMessageId, fileId: text(fields["file_id"]) };
}

function fileFrom(fields: Fields, id: string, sourceMessageId: string): LightboxResource | undefined {
  const url = text(fields["url"]);
  if (!url) return undefined;
  const name = text(fields["filename"]);
  // Without a file name the address is searched for an ending instead.
  const kind = kindOfFile(fields, name ?? url);
  const fileId = text(fields["file_id"]);
  return { id, kind, url, name: name ?? "file", ...factsOf(fields), sourceMessageId, fileId };
}

/** A picture or a file that an agent gives the person. */
function handedOver(fields: Fields, id: string, sourceMessageId: string): LightboxResource | undefined {
  const url = text(fields["url"]);
  const { kind } = fields;
  // Widgets have been dealt with before this is called, so any kind but these two is unknown and
  // shows nothing.
  if (!url || (kind !== "image" && kind !== "file")) return undefined;
  // The summary goes before the name in the address. For a picture its alternative text and
  // caption go before both, for a file its own name does.
  const named = text(fields["summary"]) ?? (fileNameFromUrl(url) || kind);
  const shared = { id, url, ...factsOf(fields), sourceMessageId };
  if (kind === "image")
    return { ...shared, kind, name: text(fields["alt_text"]) ?? text(fields["caption"]) ?? named };
  const filename = text(fields["filename"]);
  // These blocks may state the size under a name of its own; the general one is used only where
  // that is missing or not a number.
  const size = number(fields["file_size"]) ?? shared.size;
  return { ...shared, kind: kindOfFile(fields, filename ?? url), name: filename ?? named, size };
}

function widgetFrom(fields: Fields, messageId: string): LightboxResource | undefined {
  const widgetId = text(fields["widget_id"]);
  // Such an id marks a widget that isn't finished, even if it already has code.
  if (!widgetId || widgetId.startsWith("pending:")) return undefined;
  const { format } = fields;
  const isOther = format === "html" || format === "mermaid";
  const written = text(fields["code"]);
  // a diagram's own words draw nothing
  const drawn = text(fields["rendered_code"]) ?? (/^\s*<svg/.test(written ?? "") ? written : undefined);
  // For a diagram, "graph TD" alone gives no code, so without a picture the widget is left out;
  // "<svg/>", also after a line break, is taken as drawn. Other formats use their code as written.
  const code = format === "mermaid" ? drawn : written;
  const imageUrl = text(fields["image_url"]);
  if (!code && !imageUrl) return undefined;
  return {
    id: `${messageId}:widget:${widgetId}`,
    kind: "widget",
    url: imageUrl ?? "",
    name: text(fields["title"]) ?? text(fields["summary"]) ?? "widget",
    sourceMessageId: messageId,
    widgetId,
    format: isOther ? format : "svg",
    ...(code && { code }),
    ...(imageUrl && { imageUrl }),
  };
}

/** Some come with their bytes. */
function displayAddress(fields: Fields): string | undefined {
  // An empty record in place of a missing source lets the lookups below run without checks of
  // their own.
  const source = isRecord(fields["source"]) ? fields["source"] : {};
  // Bytes are used only if neither address is there: type image/gif with data R0 becomes
  // data:image/gif;base64,R0. Without a type they are taken for PNG.
  const data = text(source["data"]);
  const fileId = text(fields["file_id"]);
  return (
    text(fields["url"]) ??
    text(source["url"]) ??
    (data && `data:${text(source["media_type"]) ?? "image/png"};base64,${data}`) ??
    (fileId && storedAddress(fileId))
  );
}

const factsOf = (fields: Fields) => ({
  mimeType: text(fields["mime_type"]),
  size: number(fields["size"]),
});

/**
 * Never undefined: what the type and name don't reveal is a plain file.
 */
const kindOfFile = (fields: Fields, filename: string) =>
  resolvePreviewKind({ mimeType: text(fields["mime_type"]), filename })?.previewKind ?? "file";

/** The address of a stored file, as `toLocalFileUrl` reads it. */
const storedAddress = (fileId: string) => `norvane-file://asset/${fileId}`;

/**
 * NaN and the infinities count as missing, so that no size is compared or shown with them; 0 is
 * kept.
 */
const number = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : undefined);
