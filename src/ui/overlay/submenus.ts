import { createContext, useEffect, useMemo, useRef, useState } from "react";

/** Which submenu of a menu is open. It follows the pointer with a pause, so that one can reach it across other entries. */
export interface Submenus {
  open: string | null;
  show: (id: string | null) => void;
  showLater: (id: string | null) => void;
}

const POINTER_PAUSE_MS = 150;

export const SubmenusContext = createContext<Submenus | null>(null);

export function useSubmenus(): Submenus {
  const [open, setOpen] = useState<string | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return useMemo(() => {
    const show = (id: string | null) => {
      clearTimeout(timer.current);
      setOpen(id);
    };
    const showLater = (id: string | null) => {
      clearTimeout(timer.current);
      timer.current = setTimeout(setOpen, POINTER_PAUSE_MS, id);
    };
    return { open, show, showLater };
  }, [open]);
}
