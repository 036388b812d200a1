import { PanelRight } from "lucide-react";
import { memo, type MouseEvent } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "../button.tsx";
import { Checkbox } from "../choice.tsx";
import { cx } from "../className.ts";
import { useKitTexts } from "../kitTexts.ts";
import { OverflowTooltipText } from "../overflowText.tsx";
import { formatLinkRecordLabel, shortCellText, UNNAMED_RECORD_DISPLAY_NAME } from "./recordText.ts";

export interface LinkRecord {
  id: string;
  title?: string | null;
  /** The record's values by field id. */
  fields?: Record<string, unknown>;
}

export interface LinkRecordField {
  id: string;
  name: string;
}

export interface LinkRecordRowProps {
  /** The row's id, for the search field that moves through the rows by `aria-activedescendant`. */
  domId?: string;
  record: LinkRecord;
  isSelected: boolean;
  isHighlighted: boolean;
  isExpanded: boolean;
  displayColumns: readonly LinkRecordField[];
  onToggleRecord: (record: LinkRecord) => void;
  onExpandRecord: (event: MouseEvent, record: LinkRecord) => void;
  expandLabel: string;
}

/** One record of the picker's list; a click anywhere selects it. */
export const LinkRecordRow = memo(function LinkRecordRow({
  domId,
  record,
  isSelected,
  isHighlighted,
  isExpanded,
  displayColumns,
  onToggleRecord,
  onExpandRecord,
  expandLabel,
}: LinkRecordRowProps) {
  const t = useKitTexts();
  const label = useRecordLabel(record);
  const toggle = () => onToggleRecord(record);
  // one stop for Tab in the whole list: the row that the arrow keys have reached
  const tabIndex = isHighlighted ? 0 : -1;
  return (
    <div
      id={domId}
      role="row"
      tabIndex={-1}
      aria-selected={isSelected}
      onClick={toggle}
      onKeyDown={(event) => {
        if (event.target === event.currentTarget && event.key === "Enter") toggle();
      }}
      className={cx(
        "group flex min-h-8 items-center gap-2 rounded-control px-2 outline-none",
        isHighlighted || isExpanded ? "bg-selected" : "hover:bg-hover",
      )}
    >
      <div role="gridcell" className="flex shrink-0 items-center gap-1">
        <Checkbox
          checked={isSelected}
          onCheckedChange={toggle}
          onClick={(event) => event.stopPropagation()}
          tabIndex={tabIndex}
          aria-label={t("linkRecordPicker.select", { name: label })}
          className="rounded-full"
        />
        <IconButton
          label={expandLabel}
          size="small"
          tabIndex={tabIndex}
          aria-expanded={isExpanded}
          onClick={(event) => {
            event.stopPropagation();
            onExpandRecord(event, record);
          }}
          className={cx("focus-visible:opacity-100 group-hover:opacity-100", !isExpanded && "opacity-0")}
        >
          <PanelRight size={14} />
        </IconButton>
      </div>
      {displayColumns.length === 0 ? (
        <RecordCell text={label} isFirst />
      ) : (
        displayColumns.map((column, index) => (
          <RecordCell
            key={column.id}
            // of what is only known as a link, the title alone can be told
            text={shortCellText(record.fields?.[column.id]) || (index === 0 ? label : "")}
            isFirst={index === 0}
          />
        ))
      )}
    </div>
  );
});

function RecordCell({ text, isFirst }: { text: string; isFirst: boolean }) {
  return (
    <div role="gridcell" className={cx("min-w-0", cellWidth(isFirst))}>
      <OverflowTooltipText text={text} className={isFirst ? "font-semibold" : "text-muted"} />
    </div>
  );
}

/** The first column names the record and gets more room. */
export const cellWidth = (isFirst: boolean) => (isFirst ? "flex-[1.4_1_0%]" : "flex-[1_1_0%]");

/** What a record is called in the person's language. */
export function useRecordLabel({ id, title }: LinkRecord): string {
  const { t } = useTranslation("field");
  const unnamed = t("fieldSettingPanel.linkEditor.unnamedRecord", UNNAMED_RECORD_DISPLAY_NAME);
  return formatLinkRecordLabel(id, title, unnamed);
}
