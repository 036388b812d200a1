import { decimalSign, withDecimalPoints } from "#protocol/tables/numberText.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import type { CellAddress, CellEditor } from "../engine/types.ts";
import { formatDateStoredValue, normalizeDateFieldFormatting } from "#src/ui/dateFormats.ts";
import { parseDateInput } from "#src/ui/dateInput.ts";
import type { GridCore } from "./core.ts";

/** What is being written, as the lists and panels beside the cell see it. */
export interface EditSession {
  readonly cell: CellAddress;
  /** The record in whose cell the person writes, by which it is found again when rows and columns have moved. */
  readonly recordId: string | undefined;
  readonly columnId: string;
  readonly editor: CellEditor;
  /** What stands in the text area: the cell's text, or what a list is searched for. */
  readonly text: string;
  /** The text as the editor opened. */
  readonly initialText: string;
}

type KeyTaker = (event: KeyboardEvent) => boolean;

interface EditingOutside {
  textarea: HTMLTextAreaElement;
  /** The editor opened, closed or has another text. */
  onChanged(): void;
}

/**
 * The text area has the focus before the first key: an input method begins in nothing else. While nothing is edited, it
 * is empty and invisible; whatever arrives in it opens the editor, and is already there.
 */
export class CellEditing {
  session: EditSession | null = null;
  private listKeys: KeyTaker | null = null;
  private readonly grid: GridCore;
  private readonly outside: EditingOutside;

  constructor(grid: GridCore, outside: EditingOutside) {
    this.grid = grid;
    this.outside = outside;
  }

  /**
   * Opens the editor by Enter or a double click, with the cell's own text. `typed` is what a list elsewhere is searched
   * for.
   */
  open(typed?: string) {
    const { activeCell } = this.grid;
    if (!activeCell || this.session || this.grid.isAdrift) return;
    const editor = this.grid.editorOf(activeCell);
    if (!editor) this.grid.props.onReadonlyCellOpen?.(activeCell);
    else if (editor.kind === "open") editor.open(typed);
    else if (editor.kind === "boolean") this.grid.change(activeCell, !editor.value, editor.base);
    else if (editor.kind !== "rating") {
      const { textarea } = this.outside;
      textarea.value = textOf(editor);
      this.begin(activeCell, editor);
      textarea.setSelectionRange(textarea.value.length, textarea.value.length);
    }
  }

  /** Whether typing opens an editor here; links and files open something of their own. */
  takesText(): boolean {
    const { activeCell } = this.grid;
    const isFree = !this.session && !this.grid.isAdrift;
    const editor = activeCell && isFree ? this.grid.editorOf(activeCell) : null;
    return editor !== null && TYPED_INTO.has(editor.kind);
  }

  /** Something has arrived in the text area, or an input method has begun there. */
  onTyped(isComposing: boolean) {
    const { textarea } = this.outside;
    if (this.session) {
      this.session = { ...this.session, text: textarea.value };
      this.outside.onChanged();
      return;
    }
    const { activeCell } = this.grid;
    const isBlank = !isComposing && textarea.value.trim() === "";
    const editor = activeCell && !isBlank && this.takesText() ? this.grid.editorOf(activeCell) : null;
    if (activeCell && editor) this.begin(activeCell, editor);
    else if (activeCell && !isBlank && this.grid.props.getCellContent(activeCell).type === "Link") {
      // until the list has come, more letters follow; an input method's word is one when it ends
      if (!isComposing) this.open(textarea.value);
    } else textarea.value = "";
  }

  /** Puts a text into the editor as if it were typed: whoever goes on elsewhere means it, and Escape drops it. */
  propose(text: string) {
    this.outside.textarea.value = text;
    this.onTyped(false);
  }

  /** The only end of each edit. `value`: what a list or panel has chosen in place of the text. */
  finish(how: "save" | "cancel", value?: { value: unknown }) {
    const { session, grid } = this;
    const { textarea } = this.outside;
    const typed = textarea.value;
    textarea.value = "";
    if (!session) return;
    this.session = null;
    grid.isEditing = false;
    if (how === "save") {
      const changed = value ?? typedValue(session, typed);
      if (changed) this.write(session, changed.value);
    }
    grid.props.onEditingChanged?.(null);
    this.outside.onChanged();
  }

  /** A list beside the cell takes the keys that move in it, until the returned function is called. */
  takeKeys(taker: KeyTaker): () => void {
    this.listKeys = taker;
    return () => {
      if (this.listKeys === taker) this.listKeys = null;
    };
  }

  /** Whether the list has used the key. */
  offerKey(event: KeyboardEvent): boolean {
    return this.listKeys?.(event) === true;
  }

  /** Writes one of several choices at once; the list stays open for the next word. */
  writeOn(value: unknown) {
    const { session } = this;
    if (!session) return;
    this.write(session, value);
    this.outside.textarea.value = "";
    // What the next choice replaces is this one.
    const cell = this.placeOf(session);
    const now = cell && this.grid.editorOf(cell);
    this.session = { ...session, text: "", ...(now && { editor: { ...session.editor, base: now.base } }) };
    this.outside.onChanged();
  }

  /** Follows the edited cell: rows and columns may have moved, or be gone. */
  follow() {
    const { session } = this;
    if (!session) return;
    const cell = this.placeOf(session);
    if (cell) this.session = { ...session, cell };
    else this.finish("save");
  }

  private write(session: EditSession, value: unknown) {
    const cell = this.placeOf(session);
    const { base } = session.editor;
    if (cell) this.grid.change(cell, value, base);
    else
      this.grid.props.onHiddenCellChange?.({
        recordId: session.recordId!,
        fieldId: session.columnId,
        value,
        base,
      });
  }

  private begin(cell: CellAddress, editor: CellEditor) {
    const { grid } = this;
    const { value: text } = this.outside.textarea;
    this.session = {
      cell,
      recordId: grid.props.rows.idAt(cell[1]),
      columnId: grid.props.columns[cell[0]]!.id,
      editor,
      text,
      initialText: textOf(editor),
    };
    grid.isEditing = true;
    grid.revealCell(cell);
    grid.props.onEditingChanged?.(cell);
    this.outside.onChanged();
  }

  private placeOf({ cell, recordId, columnId }: EditSession): CellAddress | undefined {
    const { rows, columns } = this.grid.props;
    const column = columns.findIndex(({ id }) => id === columnId);
    const row = recordId === undefined ? cell[1] : rows.indexOf(recordId);
    return column < 0 || row === undefined ? undefined : [column, row];
  }
}

const TYPED_INTO: ReadonlySet<CellEditor["kind"]> = new Set<CellEditor["kind"]>([
  "text",
  "date",
  "select",
  "user",
]);

function textOf(editor: CellEditor): string {
  // as a text area gives it back
  if (editor.kind === "text") return editor.text.replaceAll(/\r\n?/g, "\n");
  if (editor.kind === "date")
    return formatDateStoredValue(editor.value, normalizeDateFieldFormatting(editor.formatting));
  return "";
}

/** What was typed, as a value; nothing when the cell keeps what it has. */
export function typedValue(
  { editor, initialText }: Pick<EditSession, "editor" | "initialText">,
  typed: string,
): { value: unknown } | undefined {
  // whoever only looked has changed nothing, also where more would be made of a new text
  if (typed === initialText) return undefined;
  if (editor.kind === "text") {
    const text = (editor.isMultiline ? typed : typed.replace(/\s*\n\s*/g, " ")).trim();
    return isSameText(text, initialText.trim(), editor.align === "right") ? undefined : { value: text };
  }
  if (editor.kind !== "date") return undefined;
  const text = typed.trim();
  if (text === "") return undefined;
  // What can't be read goes on as it was typed: only the host can keep it for the person.
  return { value: parseDateInput(text, editor.formatting) ?? text };
}

/** "25" is what "25 %" says, too. */
function isSameText(text: string, before: string, isNumber: boolean): boolean {
  if (text === before) return true;
  if (!isNumber) return false;
  const decimal = decimalSign(getCurrentLanguage());
  const [one, other] = [text, before].map((number) =>
    withDecimalPoints(number.replace(/%\s*$/, "").trim(), decimal),
  ) as [string, string];
  return one === other || (one !== "" && other !== "" && Number(one) === Number(other));
}
