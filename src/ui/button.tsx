import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { cx } from "./className.ts";
import { formatKeys, Keys } from "./keys.tsx";
import { Spinner } from "./progress.tsx";
import { Tooltip, type TooltipProps } from "./tooltip.tsx";

/**
 * "quiet" is for a choice that rarely changes and stands beside more important things: a model, a mode, a workspace.
 * "danger" is outlined and fills under the pointer. Only the dialog that asks once more has it filled at rest.
 */
type ButtonVariant = "primary" | "secondary" | "ghost" | "quiet" | "danger" | "link";
type ButtonSize = "small" | "medium" | "large";

export interface ButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Shown before the label; a spinner takes its place while loading. */
  icon?: ReactNode;
  /** Whether the work that the button started is under way: it keeps its place and the focus, and takes no press. */
  loading?: boolean;
}

export function Button({
  variant = "secondary",
  size = "medium",
  icon,
  loading = false,
  type = "button",
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type={type}
      className={cx(BASE, VARIANTS[variant], SIZES[size], className)}
      aria-busy={loading || undefined}
      aria-disabled={loading || undefined}
      onClick={loading ? ignorePress : onClick}
      {...rest}
    >
      {loading ? <Spinner size={14} className="text-current" /> : icon}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ButtonProps, "children" | "icon"> {
  /** What the button does, for the tooltip and for screen readers. */
  label: string;
  /** The icon. */
  children: ReactNode;
  /** The keys that do the same, as keys.tsx writes them ("Mod+K"); the tooltip shows them. */
  shortcut?: string;
  /** The state of a button that switches something on and off. */
  pressed?: boolean;
  tooltipSide?: TooltipProps["side"];
  /** Whether the button has a tooltip; false while something stands open that says more. */
  hasTooltip?: boolean;
}

export function IconButton({
  label,
  children,
  shortcut,
  pressed,
  tooltipSide,
  hasTooltip = true,
  variant = "ghost",
  size = "medium",
  loading = false,
  className,
  ...rest
}: IconButtonProps) {
  const explanation = shortcut ? (
    <>
      {label}{" "}
      <span className="ml-1 opacity-70">
        <Keys>{shortcut}</Keys>
      </span>
    </>
  ) : (
    label
  );
  return (
    <Tooltip content={hasTooltip && explanation} side={tooltipSide}>
      <Button
        variant={variant}
        size={size}
        loading={loading}
        aria-label={label}
        aria-description={shortcut && formatKeys(shortcut)}
        aria-pressed={pressed}
        className={cx(
          "shrink-0 px-0",
          SQUARES[size],
          variant === "ghost" && "text-muted hover:text-foreground",
          pressed && "bg-selected text-foreground",
          className,
        )}
        {...rest}
      >
        {loading ? null : children}
      </Button>
    </Tooltip>
  );
}

/** Ignores a press, which also keeps a form from being sent twice by Enter. */
function ignorePress(event: MouseEvent): void {
  event.preventDefault();
}

const BASE =
  "inline-flex max-w-full items-center justify-center gap-1.5 rounded-control border border-transparent whitespace-nowrap select-none " +
  "transition-[background-color,border-color,color,filter] duration-(--motion-fast) " +
  "disabled:opacity-50 aria-disabled:brightness-100! [&_svg]:shrink-0";

const VARIANTS: Record<ButtonVariant, string> = {
  primary:
    "bg-primary font-semibold text-on-primary not-disabled:hover:brightness-95 not-disabled:active:brightness-90",
  // a tint over the control's own colour, which the frame would else shine through
  secondary:
    "border-line-strong bg-control text-foreground not-disabled:hover:bg-linear-[hsl(var(--hover))_0_0] not-disabled:active:bg-linear-[hsl(var(--selected))_0_0]",
  ghost: "text-foreground not-disabled:hover:bg-hover not-disabled:active:bg-selected",
  quiet:
    "text-muted not-disabled:hover:bg-hover not-disabled:hover:text-foreground not-disabled:active:bg-selected data-[state=open]:text-foreground",
  danger: cx(
    "border-danger/45 text-danger not-disabled:hover:border-transparent not-disabled:hover:bg-danger-fill not-disabled:hover:text-white",
    "not-disabled:active:brightness-90",
  ),
  link: "underline decoration-mark underline-offset-2 not-disabled:hover:decoration-2",
};

const SIZES: Record<ButtonSize, string> = {
  small: "h-6 gap-1 px-2 text-sm",
  medium: "h-7 px-3 text-base",
  large: "h-9 px-4 text-base",
};

const SQUARES: Record<ButtonSize, string> = { small: "w-6", medium: "w-7", large: "w-9" };
