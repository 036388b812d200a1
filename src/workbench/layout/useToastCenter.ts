import { useEffect, useState } from "react";

const CENTER = "--norvane-toast-viewport-center-x";
const WIDTH = "--norvane-toast-viewport-width";

/** Toasts stand above the middle of this element, for as long as it shows. Answers the ref for it. */
export function useToastCenter(): (element: HTMLElement | null) => void {
  const [element, setElement] = useState<HTMLElement | null>(null);
  useEffect(() => {
    if (!element) return;
    const { style } = document.documentElement;
    const measure = () => {
      const { left, width } = element.getBoundingClientRect();
      style.setProperty(CENTER, `${Math.round(left + width / 2)}px`);
      style.setProperty(WIDTH, `${Math.round(width)}px`);
    };
    // its place changes only together with its size
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => {
      observer.disconnect();
      style.removeProperty(CENTER);
      style.removeProperty(WIDTH);
    };
  }, [element]);
  return setElement;
}
