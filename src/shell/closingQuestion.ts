import { isLastWindow } from "#src/accounts/deviceHeartbeat.ts";
import { isHeldByUnsavedWork } from "./exitGuard.ts";

/** A window that hasn't closed by then stays. */
const CLOSING_MS = 5_000;

export interface ClosingQuestion {
  isAtWork(): boolean;
  /** Asks the person; true when all that may end. */
  ask(): Promise<boolean>;
}

const questions: ClosingQuestion[] = [];

/** Asks whatever would be asked if this were the last window. */
export async function mayWorkEnd(): Promise<boolean> {
  for (const { isAtWork, ask } of questions) if (isAtWork() && !(await ask())) return false;
  return true;
}

/**
 * Asks before the last window closes, as Norvane ends with it, and what works in it. The browser asks first, in its own
 * words, which speak of changes; whoever stays then sees what would end. One question comes after the other.
 */
export function askBeforeClosing(question: ClosingQuestion): void {
  const { isAtWork, ask } = question;
  questions.push(question);
  let isAgreed = false;

  const settle = async () => {
    isAgreed = isAtWork() && (await ask());
    if (!isAgreed) return;
    window.close();
    setTimeout(() => (isAgreed = false), CLOSING_MS);
  };
  window.addEventListener("beforeunload", (event) => {
    // whoever has asked already closes the window again
    if (event.defaultPrevented || isAgreed || isHeldByUnsavedWork() || !isLastWindow() || !isAtWork()) return;
    event.preventDefault();
    // runs once the browser's question is answered, and only in a window that stays
    setTimeout(() => void settle());
  });
}
