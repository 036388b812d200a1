/*
 * Lays a panel over its parent element, with a header, two columns and an optional footer. On
 * mounting it makes its siblings inert and takes the focus; on unmounting it undoes both. It
 * doesn't hide itself: the close button and Escape only call onClose, and the caller has to stop
 * rendering it.
 */
import { X } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { rememberFocus } from "#src/ui/focus.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";

export interface VersionPanelLayoutProps {
  /**
   * Also names the dialog for screen readers, but only if it is a plain string; other nodes give
   * no aria-label.
   */
  title: ReactNode;
  subtitle?: ReactNode;
  onClose: () => void;
  contentHeader?: ReactNode;
  /**
   * Left and right stand side by side; once the panel is 480px wide or less they stack, and the
   * right one takes two fifths of the height.
   */
  left: ReactNode;
  right: ReactNode;
  footer?: ReactNode;
  className?: string;
  leftClassName?: string;
  rightClassName?: string;
}

/** Lies over the element in which it stands; what is behind it rests until it closes. */
export function VersionPanelLayout({
  title,
  subtitle,
  onClose,
  contentHeader,
  left,
  right,
  footer,
  className,
  leftClassName,
  rightClassName,
}: VersionPanelLayoutProps) {
  const kit = useKitTexts();
  const box = useRef<HTMLElement>(null);
  useEffect(() => {
    // Must come before the lines below, since making the siblings inert or focusing the panel
    // takes the focus away from where it was.
    const goBack = rememberFocus();
    // Siblings that are inert already are left out, so that closing doesn't wake something that
    // was put to rest by others. The list is made once, at mounting, and the cleanup uses the same
    // one.
    const covered = [...(box.current!.parentElement?.children ?? [])].filter(
      (element) => element !== box.current && !element.hasAttribute("inert"),
    );
    covered.forEach((element) => element.setAttribute("inert", ""));
    // The section can take focus by script because of its tabIndex of -1, which keeps it out of
    // the tab order. With the focus inside, Escape reaches onKeyDown from the start.
    box.current!.focus({ preventScroll: true });
    return () => {
      // Comes before goBack, because an element can't take focus while it lies in an inert one.
      covered.forEach((element) => element.removeAttribute("inert"));
      goBack();
    };
  }, []);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape closes it wherever the keyboard is in it
    <section
      ref={box}
      tabIndex={-1}
      role="dialog"
      aria-modal={false}
      aria-label={typeof title === "string" ? title : undefined}
      onKeyDown={({ key, target, currentTarget, defaultPrevented }) => {
        // dialogs opened from here lie elsewhere in the page, and a field has an Escape of its own
        const isOwn = currentTarget.contains(target as Node) && !(target instanceof HTMLInputElement);
        // A handler further in that has called preventDefault keeps its Escape to itself, and the
        // panel stays open.
        if (key === "Escape" && isOwn && !defaultPrevented) onClose();
      }}
      className={cx(
        "@container absolute inset-0 z-(--layer-dialog) flex animate-fade-in flex-col bg-surface outline-none",
        className,
      )}
    >
      <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-5">
        <h2 className="shrink-0 truncate font-semibold">{title}</h2>
        {subtitle && <span className="min-w-0 truncate text-muted">{subtitle}</span>}
        <span className="flex-1" />
        <IconButton label={kit("common.close")} onClick={onClose}>
          <X size={16} />
        </IconButton>
      </header>
      {contentHeader}
      <div className="flex min-h-0 flex-1 @max-[480px]:flex-col">
        <div className={cx("min-w-0 flex-1 overflow-y-auto border-r border-line px-5 py-2", leftClassName)}>
          {left}
        </div>
        <aside
          className={cx(
            "flex w-[280px] shrink-0 flex-col overflow-hidden @max-[640px]:w-[208px] @max-[480px]:h-2/5 @max-[480px]:w-full @max-[480px]:border-t @max-[480px]:border-line",
            rightClassName,
          )}
        >
          {right}
        </aside>
      </div>
      {footer && (
        <footer className="flex min-h-13 shrink-0 items-center justify-end gap-2 border-t border-line py-2 pr-3 pl-5 text-sm">
          {footer}
        </footer>
      )}
    </section>
  );
}
