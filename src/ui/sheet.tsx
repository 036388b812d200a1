import { cx } from "./className.ts";
import { keepToastsClear } from "./message/placeToasts.ts";
import { DialogBox, type DialogBoxProps } from "./overlay/dialogBox.tsx";
import { DialogRoot } from "./overlay/paneDialogs.tsx";

/** A panel that slides in from an edge. Its header, title and footer are those of the dialog. */
export const Sheet = DialogRoot;

export interface SheetContentProps extends DialogBoxProps {
  side?: "left" | "right" | "bottom";
}

export function SheetContent({ side = "right", className, ...rest }: SheetContentProps) {
  return (
    <DialogBox
      ref={side === "right" ? keepTitleClear : undefined}
      {...rest}
      className={cx(
        SIDES[side],
        "data-[state=closed]:animate-slide-out data-[state=open]:animate-slide-in",
        className,
      )}
    />
  );
}

/** Keeps messages clear of a sheet's title, by where it will stand: it still slides in. */
function keepTitleClear(sheet: HTMLElement | null) {
  if (!sheet) return undefined;
  const { left = 0 } = sheet.offsetParent?.getBoundingClientRect() ?? {};
  return keepToastsClear(window.innerWidth - left - sheet.offsetLeft);
}

const SIDES = {
  left: "inset-y-0 left-0 w-[min(400px,100%)] border-r [--from:-100%_0]",
  right: "inset-y-0 right-0 w-[min(400px,100%)] border-l [--from:100%_0]",
  bottom: "inset-x-0 bottom-0 max-h-[85%] rounded-t-dialog border-t [--from:0_100%]",
};
