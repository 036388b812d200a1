/*
 * Wraps a dialog around a form and runs one asynchronous action when it is submitted. Submitting
 * clears the last problem, marks the form busy and awaits onSubmit; success goes on to onClose,
 * while a rejection leaves the dialog open with its message below the fields. The fields and their
 * values belong to the caller, so this code never reads or resets them.
 */
import { type FormEvent, type ReactNode, useState } from "react";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

interface FormDialogProps {
  title: string;
  submitText: string;
  /** Closes the dialog when it succeeds. A failure's message shows in the form, which keeps what was typed. */
  onSubmit: () => Promise<void>;
  onClose: () => void;
  /** Whether more than a name or a number stands there, which Escape must not cost. */
  isWritten?: boolean;
  children: ReactNode;
}

export function FormDialog({
  title,
  submitText,
  onSubmit,
  onClose,
  isWritten = false,
  children,
}: FormDialogProps) {
  const kitTexts = useKitTexts();
  const [problem, setProblem] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // A submission that arrives while the last one is still awaited is dropped, so that onSubmit
    // doesn't run twice at once.
    if (isBusy) return;
    setProblem("");
    setIsBusy(true);
    try {
      await onSubmit();
      onClose();
    } catch (error) {
      // Callers have to reject with an Error whose message is fit to be read, as it is shown word
      // for word.
      setProblem((error as Error).message);
    }
    // Reached after success and failure alike, since the catch ends the error here; otherwise a
    // failed form would turn away every further try.
    setIsBusy(false);
  };
  return (
    <WritingDialog
      onClose={onClose}
      isWritten={isWritten}
      isBusy={isBusy}
      aria-describedby={undefined}
      className="max-w-[440px]"
    >
      <form noValidate className="contents" onSubmit={(event) => void submit(event)}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <DialogScrollBody>
          <div className="flex flex-col gap-3">
            {children}
            {problem && <StatusNotice tone="danger" description={problem} />}
          </div>
        </DialogScrollBody>
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {kitTexts("common.cancel")}
          </Button>
          <Button type="submit" variant="primary" loading={isBusy}>
            {submitText}
          </Button>
        </DialogFooter>
      </form>
    </WritingDialog>
  );
}
