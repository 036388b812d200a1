/*
 * Fetches a resource's card and shows a small preview of it. A card with a table snapshot is drawn
 * as a table; otherwise its description goes through extractOutlineLines and appears as styled
 * lines, or as a note when none remain. Events for the same resource refetch the card while the
 * preview is mounted.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { RESOURCE_CARD, type ResourceCard, type ResourceType } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { extractOutlineLines, type OutlineLine } from "./outline.ts";

export interface ResourcePreviewProps {
  type: ResourceType;
  id: string;
}

/** How a document begins, or the first rows of a table, as they are now. */
export function ResourcePreview({ type, id }: ResourcePreviewProps) {
  const { t } = useTranslation("common");
  const {
    data: card,
    error,
    refetch,
  } = useQuery({
    queryKey: ["resource-card", type, id],
    // Type and id are both in the query key, so a change of either asks for another card.
    queryFn: () => apiService.call(RESOURCE_CARD, { query: { card_type: type, resource_id: id } }),
    staleTime: 0,
    retry: false,
  });
  // Any event with this id refetches, whatever has changed; those of other resources of the type
  // are ignored.
  useEffect(
    () => onResourceEvent(type, ({ resource_id }) => void (resource_id === id && refetch())),
    [type, id, refetch],
  );
  // Comes before the card is looked at, because a failed refetch keeps the earlier data: someone
  // who has lost access sees the message and not the old content. With retry off, the first
  // failure already shows.
  if (error) {
    const code = errorCodeOf(error);
    return (
      <p className="text-muted">
        {code === "403"
          ? t("share.editor.removed.titleGeneric", "你没有权限打开此内容")
          : code === "404"
            ? t("share.editor.removed.titleUnavailableGeneric", "资源已失效")
            : failureText(error, t("share.preview.failed", "预览加载失败"))}
      </p>
    );
  }
  if (!card) return <Spinner late />;
  // The name is passed along so that a document opening with its own title doesn't show it twice,
  // as the heading above the lines has it already.
  const lines = extractOutlineLines(card.description, card.name);
  return (
    <div className="flex flex-col gap-2">
      <h3 className="font-semibold wrap-anywhere">{card.name || t("share.dialog.untitled", "未命名")}</h3>
      {card.preview_table ? (
        <TableSnapshotPreview snapshot={card.preview_table} />
      ) : lines.length > 0 ? (
        <DocumentOutlinePreview lines={lines} />
      ) : (
        <p className="text-muted">{t("share.preview.empty", "暂无内容")}</p>
      )}
    </div>
  );
}

/**
 * The index can serve as key because the lines hold no state of their own.
 */
function DocumentOutlinePreview({ lines }: { lines: readonly OutlineLine[] }) {
  return (
    <div className="flex flex-col gap-1 text-sm">
      {lines.map(({ text, kind }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the lines have no names
        <p key={index} className={cx("line-clamp-2 wrap-anywhere", LOOKS[kind])}>
          {text}
        </p>
      ))}
    </div>
  );
}

/**
 * Typed over every kind, so that a new one in OutlineLine without a look here fails to compile.
 */
const LOOKS: Record<OutlineLine["kind"], string> = {
  h1: "font-semibold",
  h2: "font-semibold",
  h3: "font-semibold",
  quote: "border-l-2 border-line pl-2 text-muted",
  list: "pl-3 text-muted before:-ml-3 before:inline-block before:w-3 before:content-['•']",
  body: "text-muted",
};

/**
 * Further columns are left out without a hint; rows aren't cut here.
 */
const COLUMNS = 4;

/**
 * With no rows the header still shows, and the note for empty content follows below the table.
 */
function TableSnapshotPreview({ snapshot }: { snapshot: NonNullable<ResourceCard["preview_table"]> }) {
  const { t } = useTranslation("common");
  // Both header and cells go through this cut list, which keeps them aligned. A cell that is null,
  // absent or an empty string becomes a dash, while 0 and false are printed, since only null and
  // undefined are replaced before String.
  const columns = snapshot.columns.slice(0, COLUMNS);
  return (
    <>
      <table className="w-full table-fixed border-collapse text-sm">
        <thead>
          <tr>
            {columns.map(({ key, label }) => (
              <th key={key} className="truncate border-b border-line py-1 pr-2 text-left font-semibold">
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {snapshot.rows.map((row, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the rows have no names
            <tr key={index}>
              {columns.map(({ key }) => (
                <td key={key} className="truncate py-1 pr-2 text-muted">
                  {String(row[key] ?? "") || "—"}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {snapshot.rows.length === 0 && (
        <p className="text-sm text-muted">{t("share.preview.empty", "暂无内容")}</p>
      )}
    </>
  );
}
