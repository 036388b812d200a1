/*
 * Lets somebody write LaTeX and see it typeset before confirming. The draft is held here and
 * copied from `initialLatex` on opening, so later changes of that prop don't disturb the writing.
 * Each change of the draft asks the lazily loaded typesetter for a new preview. The button, the
 * Enter shortcut and Escape all confirm through one function, which passes on the trimmed text.
 */
import { useEffect, useState } from "react";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { isComposing } from "#src/ui/ime.ts";
import { Textarea } from "#src/ui/input.tsx";
import { loadTypesetter } from "./nodes.ts";

export interface MathFormulaDialogProps {
  open: boolean;
  initialLatex?: string;
  title: string;
  placeholder: string;
  previewLabel: string;
  previewEmpty: string;
  hint: string;
  cancelLabel: string;
  confirmLabel: string;
  onOpenChange: (open: boolean) => void;
  onConfirm: (latex: string) => void;
}

/** A formula to write, with what it will look like above. */
export function MathFormulaDialog({
  open,
  initialLatex = "",
  title,
  placeholder,
  previewLabel,
  previewEmpty,
  hint,
  cancelLabel,
  confirmLabel,
  onOpenChange,
  onConfirm,
}: MathFormulaDialogProps) {
  const [latex, setLatex] = useState(initialLatex);
  const [wasOpen, setWasOpen] = useState(open);
  // Setting state while rendering makes React render again before anything is painted, so the
  // draft of the last opening doesn't flash up. `wasOpen` must be updated here, or this would
  // repeat without end.
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) setLatex(initialLatex);
  }
  const preview = usePreview(latex);
  const written = latex.trim();
  const confirm = () => {
    // The disabled button already holds back a blank formula, but the keyboard gets here without
    // it.
    if (written) onConfirm(written);
  };
  return (
    <WritingDialog
      open={open}
      onClose={() => onOpenChange(false)}
      isWritten={written !== initialLatex.trim()}
      className="max-w-[520px]"
      aria-describedby={undefined}
      onEscapeKeyDown={(event) => {
        // what somebody has written isn't thrown away by a key
        if (!written) return;
        event.preventDefault();
        if (!isComposing(event)) confirm();
      }}
    >
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
      </DialogHeader>
      <div className="flex flex-col gap-1">
        <span className="text-sm text-muted">{previewLabel}</span>
        <output className="flex min-h-20 items-center overflow-x-auto rounded-card border border-line bg-sunken px-3 py-2">
          {preview && "html" in preview ? (
            <span className="mx-auto" dangerouslySetInnerHTML={{ __html: preview.html }} />
          ) : (
            <span className={preview ? "text-sm text-danger" : "mx-auto text-muted"}>
              {preview?.error ?? previewEmpty}
            </span>
          )}
        </output>
      </div>
      <div className="flex flex-col gap-1">
        <Textarea
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is there for writing in it
          autoFocus
          autoGrow
          spellCheck={false}
          aria-label={placeholder}
          placeholder={placeholder}
          value={latex}
          onChange={({ target }) => setLatex(target.value)}
          onEnter={(event) => {
            // Enter alone does not confirm, as a formula may take several lines.
            if (event.ctrlKey || event.metaKey) confirm();
          }}
          className="font-mono"
        />
        <span className="text-sm text-muted">{hint}</span>
      </div>
      <DialogFooter>
        <Button onClick={() => onOpenChange(false)}>{cancelLabel}</Button>
        <Button variant="primary" disabled={!written} onClick={confirm}>
          {confirmLabel}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}

/**
 * Taken from the lazily loaded module by type alone, so naming it here doesn't load the
 * typesetter.
 */
type Preview = ReturnType<Awaited<ReturnType<typeof loadTypesetter>>["renderMathPreview"]>;

function usePreview(latex: string): Preview | undefined {
  const [preview, setPreview] = useState<Preview>();
  useEffect(() => {
    // Loading is asynchronous, so an answer for an earlier draft could come late. The cleanup
    // turns the flag off before the effect runs for the next draft, and on unmounting.
    let isLatest = true;
    // If loading fails the preview stays as it was, and the formula can still be written and
    // confirmed. The next change of the draft asks again.
    loadTypesetter().then(
      ({ renderMathPreview }) =>
        isLatest && setPreview(latex.trim() ? renderMathPreview(latex.trim()) : undefined),
      () => undefined,
    );
    return () => {
      isLatest = false;
    };
  }, [latex]);
  return preview;
}
