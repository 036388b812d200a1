import { useEffect, useState } from "react";
import { KEPT_CHOICES } from "./constants.ts";

const choices = new Map<string, unknown>();
const listeners = new Set<(key: string) => void>();

function keep(key: string, choice: unknown): void {
  choices.delete(key);
  choices.set(key, choice);
  if (choices.size > KEPT_CHOICES) choices.delete(choices.keys().next().value!);
}

/** Opens a fold, also one that is on screen. */
export function openKept(key: string): void {
  keep(key, true);
  for (const hear of listeners) hear(key);
}

/**
 * A choice as the person has made it last, else `initial` as it is at the time. A conversation draws only what is in
 * sight, and what comes back looks as it was left.
 */
export function useKept<Choice>(
  key: string,
  initial: Choice,
): [chosen: Choice, choose: (next: Choice) => void] {
  const [chosen, setChosen] = useState(() => choices.get(key) as Choice | undefined);
  useEffect(() => {
    const hear = (changed: string) => changed === key && setChosen(() => choices.get(key) as Choice);
    listeners.add(hear);
    return () => void listeners.delete(hear);
  }, [key]);
  const choose = (next: Choice) => {
    keep(key, next);
    setChosen(() => next);
  };
  return [chosen ?? initial, choose];
}

/** Whether something long is open. */
export const useKeptOpen = (key: string, initial = false) => useKept(key, initial);

/** The key for a person's long message. */
export const messageKey = (messageId: string) => `message:${messageId}`;
