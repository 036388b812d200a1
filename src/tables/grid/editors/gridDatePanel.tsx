/*
 * Shows a calendar for the date being edited while the keyboard stays with the grid's textarea. A
 * chosen date ends the edit, a draft is only proposed to it as text. ArrowDown leads from the
 * textarea into the calendar, and Escape leads back and cancels.
 */
import { useEffect, useState } from "react";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { formatDateStoredValue, normalizeDateFieldFormatting } from "#src/ui/dateFormats.ts";
import { DatePanel, useDateEditorCore } from "#src/ui/datePicker.tsx";
import type { EditSession, GridOverlaySource } from "../input/createGrid.ts";

interface GridDatePanelProps {
  grid: GridOverlaySource;
  session: EditSession;
}

/** The calendar below a date that can also be typed. */
export function GridDatePanel({ grid, session }: GridDatePanelProps) {
  // Held as state so that the key handler and the calendar's portal container are renewed once the
  // element exists.
  const [panel, setPanel] = useState<HTMLDivElement | null>(null);
  const t = useKitTexts();
  const { editing, textarea } = grid;
  const { editor } = session;
  const { value = null, formatting } = editor.kind === "date" ? editor : {};
  const core = useDateEditorCore({
    value: typeof value === "string" ? value : null,
    formatting: formatting ?? null,
    onChange(next) {
      // Choosing the date that was already there finishes without a new value.
      editing.finish("save", next === value ? undefined : { value: next });
      textarea.focus({ preventScroll: true });
    },
    onDraft: (next) => editing.propose(formatDateStoredValue(next, normalizeDateFieldFormatting(formatting))),
  });

  // The function that takeKeys returns serves as the effect's cleanup, so the handler is given
  // back when the panel goes. Keys other than ArrowDown are answered with false.
  useEffect(() => {
    return editing.takeKeys((event) => {
      if (event.key !== "ArrowDown") return false;
      panel?.querySelector<HTMLElement>("[role=grid] [tabindex='0']")?.focus();
      return true;
    });
  }, [editing, panel]);

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape works anywhere in it
    <div
      ref={setPanel}
      role="dialog"
      aria-label={t("dateStringCellEditor.toggleCalendar")}
      className="flex flex-col items-center p-2"
      onKeyDown={(event) => {
        // An Escape that a control inside has already dealt with must not cancel the whole edit as
        // well.
        if (event.key !== "Escape" || event.defaultPrevented) return;
        event.stopPropagation();
        textarea.focus({ preventScroll: true });
        editing.finish("cancel");
      }}
    >
      <div className="w-fit">
        <DatePanel core={core} value={value} portalContainer={panel} />
      </div>
    </div>
  );
}
