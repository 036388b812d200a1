import { useEffect, useState } from "react";
import { placeToasts } from "#src/ui/toast.tsx";

/** Toasts stand above the middle of this element, for as long as it shows. Answers the ref for it. */
export function useToastCenter(): (element: HTMLElement | null) => void {
  const [element, setElement] = useState<HTMLElement | null>(null);
  useEffect(() => {
    if (!element) return;
    // its place changes only together with its size
    const observer = new ResizeObserver(() => placeToasts(element.getBoundingClientRect()));
    observer.observe(element);
    return () => {
      observer.disconnect();
      placeToasts(null);
    };
  }, [element]);
  return setElement;
}
