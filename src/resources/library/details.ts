import type { ContextItem } from "#protocol/api/resource.ts";
import { strings } from "#src/bridge/values.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import i18n from "#src/services/i18n.ts";
import { formatAge } from "#src/ui/times.ts";
import { placeAndMaker } from "../place.ts";

/** When something was changed or opened. Nothing for a time to come. */
export const formatRelativeTime = (isoTime: string | null): string =>
  isoTime && Date.parse(isoTime) <= Date.now() ? formatAge(isoTime) : "";

/** What stands behind a name: the first words, the fields of a table, the size of a file. */
export function describeResourcePreview({ item_type, metadata, preview }: ContextItem): string {
  if (item_type === "file") return preview || formatFileSize(Number(metadata["file_size"]) || 0);
  if (item_type !== "kivdata") return preview;
  const fields = fieldNamesOf({ metadata, preview });
  if (fields.length > 0) return fields.join(" | ");
  const [rows, count] = [metadata["record_count"] ?? 0, metadata["field_count"] ?? 0];
  return i18n.t("context:preview.kivdata", "{{rows}} 行 · {{fields}} 个字段", { rows, fields: count });
}

export function fieldNamesOf({ metadata, preview }: Pick<ContextItem, "metadata" | "preview">): string[] {
  const named = strings(metadata["field_names"]);
  return named.length > 0 ? named : preview.split("|").flatMap((name) => name.trim() || []);
}

/**
 * Says in which of these folders or projects a thing lies, nothing at the top, and which colleague made it there. What
 * others shared says by whom.
 */
export function resolveResourceLocationLabel(
  item: ContextItem,
  folderNames: ReadonlyMap<string, string>,
): string {
  if (item.shared_by) {
    const name = item.shared_by.display_name;
    return name
      ? i18n.t("context:home.table.sharedByLocation", "由 {{name}} 分享", { name })
      : i18n.t("context:home.table.sharedByLocationUnknown", "他人分享");
  }
  const place = folderNames.get(item.collection_id ?? "") ?? folderNames.get(item.space_id ?? "") ?? "";
  return placeAndMaker(place, item);
}
