/*
 * Draws one record as a side panel of names and values, with a button to close it and, when
 * `onOpenFull` is given, two ways to the whole record: an icon in the header and a button in the
 * footer. The caller chooses the record and its fields. The panel holds no data of its own and
 * works out its entries anew when it renders.
 */
import { PanelRight, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "../button.tsx";
import { useKitTexts } from "../kitTexts.ts";
import { type LinkRecord, type LinkRecordField, useRecordLabel } from "./recordRow.tsx";
import { compactCellText } from "./recordText.ts";

export interface LinkRecordPreviewPanelProps {
  record: LinkRecord;
  fields: readonly LinkRecordField[];
  onClose: () => void;
  onOpenFull?: () => void;
}

/** One record's fields, beside the list. */
export function LinkRecordPreviewPanel({ record, fields, onClose, onOpenFull }: LinkRecordPreviewPanelProps) {
  const { t } = useTranslation("field");
  const kitText = useKitTexts();
  const label = useRecordLabel(record);
  const openFull = t("fieldSettingPanel.linkEditor.openFullRecord", "打开完整详情");
  // Values that read as empty text, such as null, false or an empty list, become a dash, while the
  // number 0 reads as "0" and stays. Without fields the list still has one entry, the record's
  // label, so the panel is not blank.
  const entries =
    fields.length > 0
      ? fields.map(({ id, name }) => ({ id, name, text: compactCellText(record.fields?.[id]) || "—" }))
      : [{ id: "title", name: t("linkEditor.title", "标题"), text: label }];
  return (
    <aside aria-label={label} className="flex w-[280px] shrink-0 flex-col border-l border-line">
      <header className="flex items-center gap-0.5 px-3 py-2">
        <h3 className="mr-1 min-w-0 flex-1 truncate font-semibold" title={label}>
          {label}
        </h3>
        {onOpenFull && (
          <IconButton label={openFull} size="small" onClick={onOpenFull}>
            <PanelRight size={14} />
          </IconButton>
        )}
        <IconButton label={kitText("common.close")} size="small" onClick={onClose}>
          <X size={14} />
        </IconButton>
      </header>
      <dl className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto px-3 py-1">
        {entries.map(({ id, name, text }) => (
          <div key={id}>
            <dt className="text-sm text-muted">{name}</dt>
            <dd className="break-words whitespace-pre-wrap">{text}</dd>
          </div>
        ))}
      </dl>
      {onOpenFull && (
        <footer className="p-3">
          <Button className="w-full" onClick={onOpenFull}>
            {openFull}
          </Button>
        </footer>
      )}
    </aside>
  );
}
