/*
 * Draws a shared document or table as a button that opens it, with its description and a small
 * preview below. The resource's type, id and name come from resourceOfCard; the preview is read
 * straight from the card as unknown data, so PreviewTable checks its shape before it draws.
 */
import { FileText, Table2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { ResourceHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { openCard, resourceOfCard } from "../../actions/openLink.ts";
import type { CardViewProps } from "./cardViews.ts";

/** A document or table. Who may read it, it says itself when it opens. */
export function ResourceCard({ card, message }: CardViewProps) {
  const { t } = useTranslation("kivchat");
  const { type, id, name } = resourceOfCard(card);
  // This one type means a table; any other gets the icon and the label of a document.
  const isTable = type === "kivdata";
  const Icon = isTable ? Table2 : FileText;
  const kind = isTable ? t("resourceCardTable", "表格") : t("resourceCardDocument", "文档");
  return (
    <div className="w-110 max-w-full overflow-hidden rounded-card border border-line">
      <ResourceHoverCard type={type} id={id} side="bottom">
        <button
          type="button"
          onClick={() => openCard(card, message)}
          className="flex w-full items-center gap-2 px-3 py-2 text-left -outline-offset-2 hover:bg-hover"
        >
          <Icon size={16} aria-hidden className="shrink-0 text-muted" />
          <span className="min-w-0 flex-1 truncate font-semibold">{name || kind}</span>
          <span className="text-xs text-faint">{kind}</span>
        </button>
      </ResourceHoverCard>
      {text(card["description"]) && (
        <p className="line-clamp-2 px-3 pb-2 text-sm text-muted">{text(card["description"])}</p>
      )}
      <PreviewTable given={card["preview_table"]} />
    </div>
  );
}

/**
 * Both limits cut after the malformed entries are gone: a preview of six good columns and ten good
 * rows shows four by four.
 */
const MOST_COLUMNS = 4;
const MOST_ROWS = 4;

/** The first rows, as they were when somebody sent the card. */
function PreviewTable({ given }: { given: unknown }) {
  const { t } = useTranslation("kivchat");
  // Anything but a record counts as an empty one, so both lists are undefined and become empty
  // arrays below.
  const { columns: listed, rows: lines } = isRecord(given) ? given : {};
  // Filtering comes before cutting, so that a bad entry takes no place: of five columns whose
  // first lacks a label, the other four show.
  const columns = (Array.isArray(listed) ? listed : []).filter(isColumn).slice(0, MOST_COLUMNS);
  const rows = (Array.isArray(lines) ? lines : []).filter(isRecord).slice(0, MOST_ROWS);
  // Without a usable column there is no table, even if there are rows, since cells are found by
  // column key.
  if (columns.length === 0) return null;
  return (
    <table
      aria-label={t("resourceCardPreviewLabel", "资源预览")}
      className="w-full table-fixed border-t border-line text-sm [&_:is(th,td)]:truncate [&_:is(th,td)]:px-3 [&_:is(th,td)]:py-1 [&_:is(th,td)]:text-left"
    >
      <thead className="bg-sunken">
        <tr>
          {columns.map(({ key, label }) => (
            <th key={key}>{label}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row, place) => (
          <tr key={place} className="border-t border-line">
            {columns.map(({ key }) => (
              <td key={key}>{cellText(row[key])}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * Keys and labels must both be strings: the key finds the cell in each row and serves as React's
 * key, the label is the heading.
 */
const isColumn = (value: unknown): value is { key: string; label: string } =>
  isRecord(value) && typeof value["key"] === "string" && typeof value["label"] === "string";

/**
 * Objects, null and undefined give an empty cell instead of "[object Object]" or "null"; 0 and
 * false still show as "0" and "false".
 */
const cellText = (value: unknown) =>
  ["string", "number", "boolean"].includes(typeof value) ? String(value) : "";
