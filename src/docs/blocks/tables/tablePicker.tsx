/*
 * Waits for the pane action pickTable, then shows a searchable dialog of tables and inserts the
 * chosen one as a kivdataBlock. The outer component holds nothing but whether the dialog is open;
 * the inner one asks for the tables and exists only meanwhile.
 */
import type { Editor } from "@tiptap/core";
import { Table2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useAssetBrowserTables } from "#src/spaces/useAssetBrowserTables.ts";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "#src/ui/command.tsx";
import { Dialog, DialogContent, DialogTitle } from "#src/ui/dialog.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { usePaneActions } from "../../editor/paneActions.ts";

/** Puts one of the organisation's tables where the caret is, for whoever doesn't drag it there. */
export function TablePicker({ editor, organizationId }: { editor: Editor; organizationId: string | null }) {
  const [isOpen, setIsOpen] = useState(false);
  usePaneActions(editor, { pickTable: () => setIsOpen(true) });
  // Closing unmounts the inner component, so the next opening starts with a fresh search.
  if (!isOpen) return null;
  return <OpenPicker editor={editor} organizationId={organizationId} onClose={() => setIsOpen(false)} />;
}

interface OpenPickerProps {
  editor: Editor;
  organizationId: string | null;
  onClose: () => void;
}

function OpenPicker({ editor, organizationId, onClose }: OpenPickerProps) {
  const { t } = useTranslation("kivdoc");
  const { visibleTables, isLoading } = useAssetBrowserTables("", organizationId, "organization");
  const label = t("kivdataBlock.pick", "插入数据表格");
  const insert = (tableId: string, title: string) => {
    onClose();
    // The block replaces whatever the editor has selected, or stands at the caret. Attributes
    // other than these two start with the schema's defaults.
    editor.chain().insertContent({ type: "kivdataBlock", attrs: { tableId, title } }).run();
  };
  // Each item has the table's id as its value, so two tables of one name stay two entries; the
  // name goes along as a keyword, to be searched for. The dialog is mounted open, so only its
  // closing is listened for.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent aria-describedby={undefined} className="gap-0 overflow-hidden p-0">
        <DialogTitle className="sr-only">{label}</DialogTitle>
        <Command label={label}>
          <CommandInput placeholder={t("kivdataBlock.pickSearch", "搜索数据表格")} />
          <CommandList>
            {isLoading ? (
              <Spinner late className="mx-auto my-4 text-muted" />
            ) : (
              <CommandEmpty>{t("kivdataBlock.pickEmpty", "没有匹配的表格")}</CommandEmpty>
            )}
            {visibleTables.map(({ id, name }) => (
              <CommandItem key={id} value={id} keywords={[name]} onSelect={() => insert(id, name)}>
                <Table2 size={16} aria-hidden />
                <span className="truncate">{name}</span>
              </CommandItem>
            ))}
          </CommandList>
        </Command>
      </DialogContent>
    </Dialog>
  );
}
