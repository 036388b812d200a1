import {
  autoUpdate,
  flip,
  type FlipOptions,
  offset,
  type Placement,
  shift,
  size,
  useFloating,
} from "@floating-ui/react-dom";
import { Check } from "lucide-react";
import {
  createContext,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  use,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { cx } from "./className.ts";
import { isFocusLost, rememberFocus, tabStopsIn } from "./focus.ts";
import { typedKey } from "./ime.ts";
import { FLOATING_BOX, OPTION_ROW } from "./overlay/floatingBox.ts";
import { useCloseOnEscape, useCloseOnPressOutside } from "./overlay/menuDismissal.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";
import { moveFocusByArrows } from "./rovingFocus.ts";

const GAP = 4;
const WINDOW_MARGIN = 8;

interface MenuContextValue {
  onClose: () => void;
  /** The element that the menu is drawn into; nothing at document level. */
  portalContainer: Element | null;
}

const MenuContext = createContext<MenuContextValue | null>(null);

/** The menu around an entry: entries of one's own close it with `onClose`. */
export function useContextMenu(): MenuContextValue | null {
  return use(MenuContext);
}

export interface ContextMenuProps {
  open: boolean;
  onClose: () => void;
  /** The element that the menu belongs to; it counts before the point. */
  anchorEl?: Element | null;
  /** A point of the window, as `clientX` and `clientY` give it. */
  anchorPosition?: { x: number; y: number } | null;
  header?: ContextMenuHeaderProps;
  children: ReactNode;
  /** Submenus carry the class "context-menu--submenu", so that a press in them leaves the others open. */
  className?: string;
  style?: CSSProperties;
  placement?: Placement | "auto";
  closeOnClickOutside?: boolean;
  closeOnEscape?: boolean;
  testId?: string;
  "aria-label"?: string;
}

/** A menu at the pointer or beside an element. For the menu of a button see menu.tsx. */
export function ContextMenu({ open, ...rest }: ContextMenuProps) {
  return open ? <OpenMenu {...rest} /> : null;
}

function OpenMenu({
  onClose,
  anchorEl,
  anchorPosition,
  header,
  children,
  className,
  style,
  placement = "bottom-start",
  closeOnClickOutside = true,
  closeOnEscape = true,
  testId,
  ...rest
}: Omit<ContextMenuProps, "open">) {
  const menuRef = useRef<HTMLDivElement>(null);
  const floating = useMenuPosition({ anchorEl, anchorPosition, placement });
  const portalContainer = usePortalContainer(anchorEl, anchorPosition);
  const context = useMemo(() => ({ onClose, portalContainer }), [onClose, portalContainer]);
  useCloseOnEscape(closeOnEscape, onClose);
  useCloseOnPressOutside(closeOnClickOutside, onClose, menuRef, anchorEl);
  useMenuFocus(menuRef);

  return createPortal(
    <MenuContext value={context}>
      <div
        ref={(menu) => {
          menuRef.current = menu;
          floating.refs.setFloating(menu);
        }}
        role="menu"
        aria-label={header && typeof header.title === "string" ? header.title : undefined}
        {...rest}
        tabIndex={-1}
        data-state="open"
        data-testid={testId}
        onKeyDown={moveThroughMenu}
        onContextMenu={(event) => event.preventDefault()}
        className={cx(
          "context-menu",
          FLOATING_BOX,
          "pointer-events-auto max-w-80 min-w-40 overflow-y-auto",
          className,
        )}
        style={{ ...floating.floatingStyles, ...style }}
      >
        {header && <ContextMenuHeader {...header} />}
        <div className="context-menu-body p-1">{children}</div>
      </div>
    </MenuContext>,
    portalContainer ?? document.body,
  );
}

export interface ContextMenuHeaderProps {
  /** What the menu is about: the name of the file, for example. */
  title: ReactNode;
  subtitle?: ReactNode;
  icon?: ReactNode;
}

export function ContextMenuHeader({ title, subtitle, icon }: ContextMenuHeaderProps) {
  return (
    <div className="flex items-center gap-2 border-b border-line px-3 py-2">
      {icon && <span className="flex shrink-0 text-muted">{icon}</span>}
      <div className="min-w-0">
        <div className="truncate font-semibold">{title}</div>
        {subtitle && <div className="truncate text-sm text-muted">{subtitle}</div>}
      </div>
    </div>
  );
}

export function ContextMenuSeparator() {
  return <hr className="-mx-1 my-1 border-t border-line" />;
}

export interface ContextMenuItemProps {
  icon?: ReactNode;
  label: ReactNode;
  /** After the label: a count, a second label. */
  suffix?: ReactNode;
  shortcut?: ReactNode;
  selected?: boolean;
  disabled?: boolean;
  danger?: boolean;
  onClick?: () => void;
  className?: string;
  closeOnClick?: boolean;
  testId?: string;
}

export function ContextMenuItem({
  icon,
  label,
  suffix,
  shortcut,
  selected = false,
  disabled = false,
  danger = false,
  onClick,
  className,
  closeOnClick = true,
  testId,
}: ContextMenuItemProps) {
  const menu = use(MenuContext);

  const activate = (event: MouseEvent | KeyboardEvent) => {
    if (disabled) return;
    event.preventDefault();
    event.stopPropagation();
    onClick?.();
    if (closeOnClick) menu?.onClose();
  };

  return (
    <div
      role="menuitem"
      tabIndex={disabled ? -1 : 0}
      aria-disabled={disabled || undefined}
      aria-current={selected || undefined}
      data-disabled={disabled || undefined}
      data-danger={danger || undefined}
      data-selected={selected || undefined}
      data-testid={testId}
      onClick={activate}
      onKeyDown={(event) => ["Enter", " "].includes(typedKey(event) ?? "") && activate(event)}
      // a press moves neither the focus nor the selected text that the entry may be about
      onMouseDown={(event) => event.preventDefault()}
      className={cx(
        OPTION_ROW,
        "not-data-disabled:hover:bg-hover focus:bg-hover",
        danger && "text-danger not-data-disabled:hover:bg-danger/10 focus:bg-danger/10",
        className,
      )}
    >
      {icon && <span className={cx("flex [&_svg]:size-3.5", !danger && "text-muted")}>{icon}</span>}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {selected && <Check size={14} aria-hidden className="text-primary" />}
      {suffix && <span className="text-sm text-muted">{suffix}</span>}
      {shortcut && <span className="ml-4 text-xs text-muted">{shortcut}</span>}
    </div>
  );
}

type Anchor = Pick<ContextMenuProps, "anchorEl" | "anchorPosition">;

function useMenuPosition({
  anchorEl,
  anchorPosition,
  placement,
}: Anchor & { placement: Placement | "auto" }) {
  const { x, y } = anchorPosition ?? {};
  const reference = useMemo(() => {
    if (anchorEl) return anchorEl;
    if (x === undefined || y === undefined) return null;
    return { getBoundingClientRect: () => new DOMRect(x, y, 0, 0) };
  }, [anchorEl, x, y]);
  return useFloating({
    elements: { reference },
    strategy: "fixed",
    // a transform would displace whatever opens inside the menu
    transform: false,
    placement: placement === "auto" ? "bottom-start" : placement,
    middleware: [
      offset(GAP),
      flip({ padding: WINDOW_MARGIN, ...(placement === "auto" ? ANY_CORNER : undefined) }),
      shift({ padding: WINDOW_MARGIN }),
      size({
        padding: WINDOW_MARGIN,
        apply: ({ availableHeight, elements }) => {
          elements.floating.style.maxHeight = `${availableHeight}px`;
        },
      }),
    ],
    whileElementsMounted: autoUpdate,
  });
}

/**
 * An open dialog keeps the focus and the pointer to itself, so a menu that belongs to something in a dialog is
 * drawn inside it; any other one into the overlay container.
 */
function usePortalContainer(
  anchorEl: Anchor["anchorEl"],
  anchorPosition: Anchor["anchorPosition"],
): Element | null {
  const overlayContainer = useOverlayContainer();
  const [dialog] = useState(() => {
    const anchor =
      anchorEl ?? (anchorPosition && document.elementFromPoint?.(anchorPosition.x, anchorPosition.y));
    return anchor?.closest("[role=dialog]") ?? null;
  });
  return dialog ?? overlayContainer;
}

/** The open menu has the focus, and gives it back when it closes. */
function useMenuFocus(menuRef: { readonly current: HTMLElement | null }): void {
  useLayoutEffect(() => {
    const menu = menuRef.current;
    const goBack = rememberFocus();
    menu?.focus({ preventScroll: true });
    return () => {
      if (isFocusLost() || menu?.contains(document.activeElement)) goBack();
    };
  }, [menuRef]);
}

function moveThroughMenu(event: KeyboardEvent<HTMLElement>): void {
  const menu = event.currentTarget;
  const items = [...menu.querySelectorAll<HTMLElement>(ENABLED_ITEMS)];
  const stops = tabStopsIn(menu);
  const leavesAt = event.shiftKey ? stops[0] : stops.at(-1);
  const isOnMenu = event.target === menu;

  let next: HTMLElement | undefined;
  if (isOnMenu && event.key === "ArrowDown") next = items[0];
  else if (isOnMenu && event.key === "ArrowUp") next = items.at(-1);
  // the menu stands at the end of the page: the tab key would leave the window
  else if (event.key === "Tab" && event.target === leavesAt) next = event.shiftKey ? stops.at(-1) : stops[0];
  else if (isLetter(event)) next = nextStartingWith(event.key, items);
  else return moveFocusByArrows(event, ENABLED_ITEMS);

  event.preventDefault();
  next?.focus();
}

function isLetter(event: KeyboardEvent): boolean {
  return (
    typedKey(event)?.length === 1 && event.key !== " " && !event.ctrlKey && !event.metaKey && !event.altKey
  );
}

/** The entry after the current one whose text begins so, round the menu. */
function nextStartingWith(letter: string, items: HTMLElement[]): HTMLElement | undefined {
  const after = items.indexOf(document.activeElement as HTMLElement) + 1;
  return [...items.slice(after), ...items.slice(0, after)].find((item) =>
    item.textContent.trim().toLowerCase().startsWith(letter.toLowerCase()),
  );
}

const ENABLED_ITEMS = "[role^=menuitem]:not([aria-disabled=true])";

const ANY_CORNER: FlipOptions = { fallbackPlacements: ["bottom-end", "top-start", "top-end"] };
