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
import {
  createContext,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  use,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { cx } from "./className.ts";
import { isFocusLost, rememberFocus, tabStopsIn } from "./focus.ts";
import { typedKey } from "./ime.ts";
import { FLOATING_BOX } from "./overlay/floatingBox.ts";
import { wasPointerUsedLast } from "./lastInput.ts";
import { useCloseOnEscape, useCloseOnPressOutside } from "./overlay/menuDismissal.ts";
import { MENU_COLUMNS, MenuRow, menuRowClass } from "./overlay/menuRow.tsx";
import { SubmenusContext, useSubmenus } from "./overlay/submenus.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";
import { moveFocusByArrows } from "./rovingFocus.ts";

const GAP = 4;
/** A submenu's first entry stands beside the entry that opens it. */
const SUBMENU_SHIFT = -5;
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
  /** Where the menu opens: a point of the window, as `clientX` and `clientY` give it. */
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

interface OpenMenuProps extends Omit<ContextMenuProps, "open"> {
  isSubmenu?: boolean;
  /** Closes the menus around this one as well. */
  onCloseAll?: () => void;
  onPointerEnter?: () => void;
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
  isSubmenu = false,
  onCloseAll = onClose,
  ...rest
}: OpenMenuProps) {
  const menuRef = useRef<HTMLDivElement>(null);
  const floating = useMenuPosition({ anchorEl, anchorPosition, placement, isSubmenu });
  const portalContainer = usePortalContainer(anchorEl, anchorPosition);
  const context = useMemo(() => ({ onClose: onCloseAll, portalContainer }), [onCloseAll, portalContainer]);
  const submenus = useSubmenus();
  useCloseOnEscape(closeOnEscape, onClose);
  useCloseOnPressOutside(closeOnClickOutside, onClose, menuRef, anchorEl);
  useMenuFocus(menuRef, isSubmenu);

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // what opens from the menu reports its keys here too
    if (!event.currentTarget.contains(event.target as Node)) return;
    if (isSubmenu && event.key === "ArrowLeft") {
      event.preventDefault();
      onClose();
    } else moveThroughMenu(event);
  };

  return createPortal(
    <MenuContext value={context}>
      <SubmenusContext value={submenus}>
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
          onKeyDown={handleKey}
          onContextMenu={(event) => event.preventDefault()}
          className={cx(
            "context-menu",
            isSubmenu && "context-menu--submenu",
            FLOATING_BOX,
            MENU_COLUMNS,
            "pointer-events-auto max-w-80 min-w-44 overflow-y-auto",
            className,
          )}
          style={{ ...floating.floatingStyles, ...style }}
        >
          {header && <ContextMenuHeader {...header} />}
          <div className="context-menu-body p-1">{children}</div>
        </div>
      </SubmenusContext>
    </MenuContext>,
    portalContainer ?? document.body,
  );
}

interface ContextMenuHeaderProps {
  /** What the menu is about: the name of the file, for example. */
  title: ReactNode;
  subtitle?: ReactNode;
  icon?: ReactNode;
}

function ContextMenuHeader({ title, subtitle, icon }: ContextMenuHeaderProps) {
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

/** A heading that names the entries below it. */
export function ContextMenuLabel({ children }: { children: ReactNode }) {
  return <div className="flex h-6 items-center px-2 text-xs font-semibold text-muted">{children}</div>;
}

export interface ContextMenuItemProps {
  icon?: ReactNode;
  label: ReactNode;
  /** What stands after the label: a count, a second label. */
  suffix?: ReactNode;
  /** The keys that do the same, as keys.tsx writes them: "Mod+K". */
  shortcut?: ReactNode;
  /** Whether the entry is chosen: true puts a check mark before it. Given at all, it is one that can be. */
  selected?: boolean;
  /** Whether the entry is one of several, of which the choice takes the place of the last. */
  exclusive?: boolean;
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
  selected,
  exclusive = false,
  disabled = false,
  danger = false,
  onClick,
  className,
  closeOnClick = true,
  testId,
}: ContextMenuItemProps) {
  const menu = use(MenuContext);
  const submenus = use(SubmenusContext);

  const activate = (event: MouseEvent | KeyboardEvent) => {
    if (disabled) return;
    event.preventDefault();
    event.stopPropagation();
    onClick?.();
    if (closeOnClick) menu?.onClose();
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it always has one of three roles
    <div
      role={selected === undefined ? "menuitem" : exclusive ? "menuitemradio" : "menuitemcheckbox"}
      tabIndex={disabled ? -1 : 0}
      aria-disabled={disabled || undefined}
      aria-checked={selected}
      data-disabled={disabled || undefined}
      data-danger={danger || undefined}
      data-selected={selected || undefined}
      data-testid={testId}
      onClick={activate}
      onKeyDown={(event) => ["Enter", " "].includes(typedKey(event) ?? "") && activate(event)}
      onPointerEnter={() => submenus?.showLater(null)}
      // a press moves neither the focus nor the selected text that the entry may be about
      onMouseDown={(event) => event.preventDefault()}
      className={menuRowClass(danger, cx(HOVER, danger && "not-data-disabled:hover:bg-danger/10", className))}
    >
      <MenuRow icon={icon} checked={selected} suffix={suffix} shortcut={shortcut}>
        {label}
      </MenuRow>
    </div>
  );
}

export interface ContextMenuSubProps extends Pick<
  ContextMenuItemProps,
  "icon" | "label" | "suffix" | "disabled" | "testId"
> {
  /** The entries of the menu that it opens. */
  children: ReactNode;
}

/** An entry that opens a menu of its own beside it: under the pointer, by a press or the right arrow. */
export function ContextMenuSub({
  icon,
  label,
  suffix,
  disabled = false,
  testId,
  children,
}: ContextMenuSubProps) {
  const id = useId();
  const menu = use(MenuContext);
  const submenus = use(SubmenusContext);
  const [entry, setEntry] = useState<HTMLElement | null>(null);
  const isOpen = submenus?.open === id;
  const openByKey = (event: KeyboardEvent) => {
    if (disabled || event.target !== entry || !["ArrowRight", "Enter", " "].includes(typedKey(event) ?? ""))
      return;
    event.preventDefault();
    event.stopPropagation();
    submenus?.show(id);
  };
  return (
    <>
      <div
        ref={setEntry}
        role="menuitem"
        tabIndex={disabled ? -1 : 0}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-disabled={disabled || undefined}
        data-disabled={disabled || undefined}
        data-testid={testId}
        onClick={() => !disabled && submenus?.show(id)}
        onKeyDown={openByKey}
        onPointerEnter={() => !disabled && submenus?.showLater(id)}
        onMouseDown={(event) => event.preventDefault()}
        className={menuRowClass(false, cx(HOVER, isOpen && "bg-hover"))}
      >
        <MenuRow icon={icon} suffix={suffix} opens>
          {label}
        </MenuRow>
      </div>
      {isOpen && (
        <OpenMenu
          isSubmenu
          anchorEl={entry}
          placement="right-start"
          aria-label={typeof label === "string" ? label : undefined}
          onClose={() => submenus.show(null)}
          onCloseAll={menu?.onClose}
          closeOnClickOutside={false}
          // the pointer has arrived: it no longer matters which entries it crossed
          onPointerEnter={() => submenus.show(id)}
        >
          {children}
        </OpenMenu>
      )}
    </>
  );
}

type Anchor = Pick<ContextMenuProps, "anchorEl" | "anchorPosition">;

function useMenuPosition({
  anchorEl,
  anchorPosition,
  placement,
  isSubmenu,
}: Anchor & { placement: Placement | "auto"; isSubmenu: boolean }) {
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
      offset(isSubmenu ? { mainAxis: GAP, crossAxis: SUBMENU_SHIFT } : GAP),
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

/**
 * The open menu has the focus, and gives it back when it closes. Opened by a key, it marks its first entry. A submenu
 * that opens under the pointer leaves the focus alone.
 */
function useMenuFocus(menuRef: { readonly current: HTMLElement | null }, isSubmenu: boolean): void {
  useLayoutEffect(() => {
    const menu = menuRef.current;
    const goBack = rememberFocus();
    const first = wasPointerUsedLast() ? null : menu?.querySelector<HTMLElement>(ENABLED_ITEMS);
    if (first || !isSubmenu) (first ?? menu)?.focus({ preventScroll: true });
    return () => {
      // with a submenu open, the focus is in there
      if (isFocusLost() || document.activeElement?.closest(".context-menu")) goBack();
    };
  }, [menuRef, isSubmenu]);
}

function moveThroughMenu(event: KeyboardEvent<HTMLElement>): void {
  const menu = event.currentTarget;
  const items = [...menu.querySelectorAll<HTMLElement>(ENABLED_ITEMS)];
  const stops = tabStopsIn(menu);
  const leavesAt = event.shiftKey ? stops[0] : stops.at(-1);
  const isOnMenu = event.target === menu;

  let next: HTMLElement | undefined;
  if (event.key === "ArrowLeft" || event.key === "ArrowRight") return;
  if (isOnMenu && ["ArrowDown", "Home"].includes(event.key)) next = items[0];
  else if (isOnMenu && ["ArrowUp", "End"].includes(event.key)) next = items.at(-1);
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

/** The next entry whose text begins with the letter; after the last one the search goes on from the top. */
function nextStartingWith(letter: string, items: HTMLElement[]): HTMLElement | undefined {
  const after = items.indexOf(document.activeElement as HTMLElement) + 1;
  return [...items.slice(after), ...items.slice(0, after)].find((item) =>
    item.textContent.trim().toLowerCase().startsWith(letter.toLowerCase()),
  );
}

const ENABLED_ITEMS = "[role^=menuitem]:not([aria-disabled=true])";

const HOVER = "not-data-disabled:hover:bg-hover focus:bg-hover";

const ANY_CORNER: FlipOptions = { fallbackPlacements: ["bottom-end", "top-start", "top-end"] };
