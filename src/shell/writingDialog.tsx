import { Dialog, DialogContent, type DialogContentProps } from "#src/ui/dialog.tsx";
import { useUnsavedQuestion } from "./useUnsavedQuestion.tsx";

export interface WritingDialogProps extends DialogContentProps {
  open?: boolean;
  onClose: () => void;
  /** Whether something is written in the dialog that closing it now would cost. */
  isWritten: boolean;
  /** Whether what was written is on its way; the dialog stays open meanwhile. */
  isBusy?: boolean;
  /** What it asks then, where that has words of its own. */
  question?: string;
}

/** A dialog in which people write more than a name: Escape, or a press beside it, asks before it costs their words. */
export function WritingDialog(props: WritingDialogProps) {
  const { open = true, onClose, isWritten, isBusy = false, question, children, ...content } = props;
  const unsaved = useUnsavedQuestion(() => isWritten, onClose, question);
  return (
    <Dialog open={open} onOpenChange={(next) => !next && !isBusy && unsaved.leave()}>
      <DialogContent {...content}>
        {children}
        {unsaved.question}
      </DialogContent>
    </Dialog>
  );
}
