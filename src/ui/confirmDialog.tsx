import { type ReactNode, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { logger } from "#src/services/log.ts";
import { Button } from "./button.tsx";
import { cx } from "./className.ts";
import {
  Dialog,
  DialogContent,
  type DialogContentProps,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "./dialog.tsx";
import { isFocusLost } from "./focus.ts";
import { useKitTexts } from "./kitTexts.ts";
import { FocusMemory } from "./overlay/focusReturn.tsx";

export interface ConfirmDialogProps extends Pick<
  DialogContentProps,
  "container" | "onPointerDownOutside" | "onInteractOutside" | "onFocusOutside"
> {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title?: ReactNode;
  description?: ReactNode;
  /** Between the text and the buttons: fields, a list of what is concerned. */
  children?: ReactNode;
  confirmText?: string;
  cancelText?: string;
  variant?: "default" | "destructive";
  /** The dialog closes when this succeeds. On a failure it stays: say in a toast what went wrong. */
  onConfirm: () => unknown;
  isLoading?: boolean;
  /** Whether the person can confirm; false until the fields are filled in as they must be. */
  canConfirm?: boolean;
  /**
   * Whether the keyboard goes near the place that opened the dialog when this closes, or where `onRestoreFocus` goes.
   */
  restoreFocusOnClose?: boolean;
  onRestoreFocus?: () => void;
}

/** Asks whether to go ahead, and waits with the person for what was confirmed. */
export function ConfirmDialog({
  open,
  onOpenChange,
  title,
  description,
  children,
  confirmText,
  cancelText,
  variant = "default",
  onConfirm,
  isLoading = false,
  canConfirm = true,
  restoreFocusOnClose = false,
  onRestoreFocus,
  ...contentProps
}: ConfirmDialogProps) {
  const t = useKitTexts();
  const [isBusy, setIsBusy] = useState(false);
  const confirmButton = useRef<HTMLButtonElement>(null);
  const goBackRef = useRef<() => boolean>(null);
  const isWaiting = isBusy || isLoading;
  // fields speak for themselves
  const text = description ?? (children ? undefined : t("confirmDialog.description"));

  const confirm = async () => {
    // the second half of a double click reaches it while it fades away
    if (!open) return;
    setIsBusy(true);
    try {
      await onConfirm();
      onOpenChange(false);
    } catch (error) {
      logger.error("操作失败:", error);
    }
    flushSync(() => setIsBusy(false));
    // disabled, the button lost the focus; after a failure the person goes on from there
    if (isFocusLost()) confirmButton.current?.focus();
  };

  /** Enter confirms at once, unless that would destroy something or there is something to fill in first. */
  const focusConfirm = (event: Event) => {
    if (variant === "destructive" || children) return;
    event.preventDefault();
    confirmButton.current?.focus();
  };

  const returnFocus = (event: Event) => {
    if (!restoreFocusOnClose && variant !== "destructive") return;
    // after a deletion the opener may stand for something that is gone, so the caller says where to go
    if (onRestoreFocus || !restoreFocusOnClose) event.preventDefault();
    if (onRestoreFocus) onRestoreFocus();
    else if (!restoreFocusOnClose) leaveFocusNear(goBackRef.current);
  };

  return (
    <Dialog open={open} onOpenChange={(next) => (next || !isBusy) && onOpenChange(next)}>
      <DialogContent
        {...contentProps}
        {...(!text && { "aria-describedby": undefined })}
        onOpenAutoFocus={focusConfirm}
        onCloseAutoFocus={returnFocus}
        className="max-w-[400px]"
      >
        <FocusMemory goBackRef={goBackRef} />
        <DialogHeader>
          <DialogTitle>{title ?? t("confirmDialog.title")}</DialogTitle>
          {text && <DialogDescription>{text}</DialogDescription>}
        </DialogHeader>
        {children && <div className="flex flex-col gap-3">{children}</div>}
        <DialogFooter>
          <Button disabled={isWaiting} onClick={() => onOpenChange(false)}>
            {cancelText ?? t("common.cancel")}
          </Button>
          <Button
            ref={confirmButton}
            variant={variant === "destructive" ? "danger" : "primary"}
            className={cx(variant === "destructive" && "border-transparent bg-danger-fill text-white")}
            disabled={isWaiting || !canConfirm}
            onClick={confirm}
          >
            {isWaiting ? t("common.processing") : (confirmText ?? t("common.confirm"))}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** Nothing has the focus, so that Enter cannot ask for the deletion again; but Tab goes on from where it was. */
function leaveFocusNear(goBack: (() => boolean) | null): void {
  if (isFocusLost() && goBack?.()) (document.activeElement as HTMLElement).blur();
}
