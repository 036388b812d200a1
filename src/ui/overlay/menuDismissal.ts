import { type RefObject, useEffect, useEffectEvent } from "react";
import { typedKey } from "../ime.ts";

/** The open menus, the newest last: Escape closes one at a time. */
const openMenus: object[] = [];

/**
 * Escape closes the menu and goes no further, so that a dialog around the menu stays. The window hears a key before
 * the document, where the dialogs listen.
 */
export function useCloseOnEscape(isEnabled: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!isEnabled) return;
    const menu = {};
    openMenus.push(menu);
    const handleKey = (event: KeyboardEvent) => {
      if (typedKey(event) !== "Escape" || openMenus.at(-1) !== menu) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      close();
    };
    window.addEventListener("keydown", handleKey, true);
    return () => {
      window.removeEventListener("keydown", handleKey, true);
      openMenus.splice(openMenus.indexOf(menu), 1);
    };
  }, [isEnabled]);
}

/** A press outside closes the menu; one on its anchor or in an open submenu is not outside. */
export function useCloseOnPressOutside(
  isEnabled: boolean,
  onClose: () => void,
  menuRef: RefObject<HTMLElement | null>,
  anchorEl: Element | null | undefined,
): void {
  const handlePress = useEffectEvent((event: MouseEvent) => {
    const target = event.target as Element;
    if (menuRef.current?.contains(target) || anchorEl?.contains(target) || isInSubmenu(target)) return;
    onClose();
  });
  useEffect(() => {
    if (!isEnabled) return;
    const listener = (event: MouseEvent) => handlePress(event);
    // only from the next turn on, or the press that opened the menu would close it
    const timer = setTimeout(() => document.addEventListener("mousedown", listener, true));
    return () => {
      clearTimeout(timer);
      document.removeEventListener("mousedown", listener, true);
    };
  }, [isEnabled]);
}

function isInSubmenu(target: Element): boolean {
  return target.closest?.(".context-menu")?.classList.contains("context-menu--submenu") ?? false;
}
