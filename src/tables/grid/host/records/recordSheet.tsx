/*
 * Shows one record as a form, a control for each field, and saves each field by itself. The sheet
 * passes the record and the cell's content down; each field then asks for an editor, and the kind
 * of that editor picks the control. A control hands its new value to the field's save, which
 * commits it and shows a refusal below the field. Fields without an editor show their value as
 * plain output. Links and files are changed in dialogs of their own, opened through onOpen.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { useTableMembers } from "#src/tables/data/members.ts";
import { useRecord, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { DatePicker } from "#src/ui/datePicker.tsx";
import { DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import type { CellEditor, GridCell } from "../../engine/types.ts";
import { toggled } from "../../editors/optionList.tsx";
import { cellEditor } from "../cellEditor.ts";
import { commitCell } from "../commitCell.ts";
import type { OverlayProps } from "../gridOverlay.tsx";
import { refusalText } from "#src/tables/data/notices.ts";
import { useCellScene } from "../useCellScene.ts";

/** A record with all its fields below each other, also those that the view hides. */
export function RecordSheet({ place, recordId, onOpen, onClose }: OverlayProps & { recordId: string }) {
  const { t } = useTranslation("table");
  const record = useRecord(recordId);
  const fields = useTable((state) => state.fields);
  const primary = fields.find((field) => field.is_primary);
  // Empty while the record or a primary field is missing, and then the title falls back to the
  // words for an untitled record.
  const title = record && primary ? textOf(place.contentOf(record, primary)) : "";
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate">{title || t("cell.untitledRecord", "未命名记录")}</DialogTitle>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-4">
          {record &&
            fields.map((field) => (
              <RecordField
                key={field.id}
                record={record}
                field={field}
                cell={place.contentOf(record, field)}
                onOpen={() =>
                  onOpen({ kind: field.field_type === "link" ? "links" : "files", recordId, field })
                }
              />
            ))}
        </DialogScrollBody>
      </SheetContent>
    </Sheet>
  );
}

interface RecordFieldProps {
  record: TableRecord;
  field: TableField;
  cell: GridCell;
  /**
   * Asks for the links dialog if the field is a link, otherwise for the files dialog.
   */
  onOpen: () => void;
}

function RecordField({ record, field, cell, onOpen }: RecordFieldProps) {
  const { session, mayChange } = useSession();
  const { people, scene } = useCellScene();
  const { nameById } = useTableMembers();
  const [error, setError] = useState<string>();
  // Null without the right to change records, which makes the field read-only.
  const editor = mayChange ? cellEditor(record, field, { people, open: onOpen }) : null;
  // Returns whether the value was taken, so that a control can keep what was typed if it wasn't.
  const save = (value: unknown) => {
    // The value the user saw, sent along as the base of the edit; a field never filled counts as
    // null.
    const base = record.fields[field.id] ?? null;
    const refusal = commitCell(session, { recordId: record.id, field, value, base });
    // With no refusal this sets undefined and so clears an earlier error.
    setError(refusal && refusalText(refusal));
    return refusal === undefined;
  };
  return (
    <Field label={field.name} hint={field.description} error={error}>
      {editor ? (
        <Control editor={editor} field={field} text={textOf(cell)} onSave={save} />
      ) : (
        <output className="min-h-5 break-words whitespace-pre-wrap select-text">
          <CellValueContent field={field} value={record.fields[field.id]} words={{ ...scene, nameById }} />
        </output>
      )}
    </Field>
  );
}

const useSession = () => {
  const mayChange = useTable(({ rights }) => rights.records);
  return { session: useTableSurface().session, mayChange };
};

interface ControlProps {
  editor: CellEditor;
  field: TableField;
  /** As the cell shows it. */
  text: string;
  /** False when the field can't hold it. */
  onSave: (value: unknown) => boolean;
}

/**
 * Each kind of editor has its own way of reporting a value, and all of them end in the same
 * onSave.
 */
function Control({ editor, field, text, onSave }: ControlProps) {
  switch (editor.kind) {
    case "text":
      return <TextControl editor={editor} onSave={onSave} />;
    case "date":
      return <DatePicker value={editor.value} options={field.options} onChange={onSave} />;
    case "boolean":
      return <Checkbox checked={editor.value} onCheckedChange={onSave} />;
    case "rating":
      // Ratings use the list of choices, with numbers as text: a max of 3 gives "1" to "3",
      // labelled with one to three stars. What comes back is a list again; its first entry is
      // turned into a number, and an empty list into null, which clears the rating.
      return (
        <Choices
          name={field.name}
          text={text}
          selected={[String(editor.value)]}
          isMultiple={false}
          choices={Array.from({ length: editor.max }, (_, index) => ({
            value: String(index + 1),
            label: "★".repeat(index + 1),
          }))}
          onSave={([value]) => onSave(value === undefined ? null : Number(value))}
        />
      );
    case "select":
      // The spread brings the choices and isMultiple; the editor's value is passed under the name
      // selected.
      return <Choices {...editor} name={field.name} text={text} selected={editor.value} onSave={onSave} />;
    case "user":
      // Members are offered by name but saved by id.
      return (
        <Choices
          name={field.name}
          text={text}
          selected={editor.value}
          isMultiple={editor.isMultiple}
          choices={editor.members.map(({ id, name }) => ({ value: id, label: name }))}
          onSave={onSave}
        />
      );
    case "open":
      // No value is edited here: the button shows the cell's text and hands over to the editor's
      // own open.
      return (
        <Button className="justify-start" aria-label={`${field.name}: ${text}`} onClick={editor.open}>
          <span className="truncate">{text || "—"}</span>
        </Button>
      );
  }
}

/**
 * Holds a draft apart from the cell. While there is no draft, changes made elsewhere show through;
 * once typing starts, the draft covers them until it is saved.
 */
function TextControl({
  editor,
  onSave,
}: {
  editor: Extract<CellEditor, { kind: "text" }>;
  onSave: (text: string) => boolean;
}) {
  /** Null while the cell's own text shows. */
  const [typed, setTyped] = useState<string | null>(null);
  // Tests for null and not for emptiness, so a draft of "" shows as empty instead of bringing the
  // old text back.
  const text = typed ?? editor.text;
  const save = () => {
    // The draft goes if it equals the cell's text, without a save, or if the save is accepted. If
    // it is refused, it stays beside the error to be corrected. Leaving the input after Enter
    // saves nothing twice, as the draft is null by then.
    if (typed !== null && (typed === editor.text || onSave(typed))) setTyped(null);
  };
  // In a multiline text Enter makes a new line, so it is saved on leaving alone.
  if (editor.isMultiline)
    return <Textarea value={text} onChange={(event) => setTyped(event.target.value)} onBlur={save} />;
  // Enter saves too, except while an input method is composing, where it confirms the characters.
  return (
    <Input
      value={text}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={save}
      onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && save()}
    />
  );
}

interface ChoicesProps {
  name: string;
  text: string;
  choices: readonly { value: string; label: string }[];
  selected: readonly string[];
  isMultiple: boolean;
  onSave: (values: string[]) => unknown;
}

/**
 * A button with the present text that opens a menu of choices, for one value or several.
 */
function Choices({ name, text, choices, selected, isMultiple, onSave }: ChoicesProps) {
  return (
    <Menu>
      <MenuTrigger>
        <Button className="justify-start" aria-label={`${name}: ${text}`}>
          <span className="truncate">{text || "—"}</span>
        </Button>
      </MenuTrigger>
      <MenuContent className="max-h-72 overflow-y-auto">
        <MenuEntries
          entries={choices.map(({ value, label }) => ({
            label,
            checked: selected.includes(value),
            // Saves at each pick, with the full new list of values, not just the one picked.
            onSelect: () => onSave(toggled(selected, value, isMultiple)),
          }))}
        />
      </MenuContent>
    </Menu>
  );
}

/**
 * Flattens a cell into one line of text, for the sheet's title, button captions and labels. Files
 * are joined by name, a rating of 3 gives "★★★", and an unchecked box gives "".
 */
function textOf(cell: GridCell): string {
  if (cell.type === "Attachment") return cell.data.map(({ name }) => name).join(", ");
  if (cell.type === "Rating") return "★".repeat(cell.data);
  if (cell.type === "Boolean") return cell.data === true ? "✓" : "";
  // The display data may be one text or a list of them; wrapping and flattening treats both alike,
  // and a missing one gives "".
  return [cell.displayData ?? ""].flat().join(", ");
}
