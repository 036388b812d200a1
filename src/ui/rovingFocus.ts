import type { KeyboardEvent } from "react";

/**
 * The arrow keys among the buttons of one group, which then is a single stop for Tab. For the `onKeyDown` of
 * the group; give the current button `tabIndex={0}` and the others -1. In a grid up and down go by its columns.
 */
export function moveFocusByArrows(event: KeyboardEvent<HTMLElement>, buttons: string, columns = 1): void {
  const step = STEPS[event.key];
  if (step === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(buttons)].filter(
    (button) => !button.matches(":disabled"),
  );
  const at = all.indexOf(event.target as HTMLElement);
  if (at < 0) return;
  event.preventDefault();
  const width = event.key === "ArrowUp" || event.key === "ArrowDown" ? columns : 1;
  const next =
    Math.abs(step) === 1 ? (at + step * width + all.length) % all.length : step < 0 ? 0 : all.length - 1;
  all[next]?.focus();
}

const STEPS: Record<string, number> = {
  ArrowLeft: -1,
  ArrowUp: -1,
  ArrowRight: 1,
  ArrowDown: 1,
  Home: -Infinity,
  End: Infinity,
};
