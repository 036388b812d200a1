/*
 * Closes the Radix dialog around it with no handler of its own: the primitive finds the open state
 * through context, so this must stand inside a dialog root.
 */
import { X } from "lucide-react";
import { Dialog } from "radix-ui";
import { cx } from "../className.ts";
import { useKitTexts } from "../kitTexts.ts";

/** The cross in the corner of dialogs and sheets. */
export function CloseButton({ label, className }: { label?: string; className?: string }) {
  const t = useKitTexts();
  // The icon is hidden from screen readers, so the visually hidden text names the button; without
  // a `label` it is the kit's common text.
  return (
    <Dialog.Close
      className={cx(
        "absolute top-3.25 right-2.5 flex size-7 items-center justify-center rounded-control text-muted",
        "transition-colors duration-(--motion-fast) hover:bg-hover hover:text-foreground active:bg-selected",
        className,
      )}
    >
      <X size={16} aria-hidden />
      <span className="sr-only">{label ?? t("common.close")}</span>
    </Dialog.Close>
  );
}
