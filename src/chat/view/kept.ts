import { useState } from "react";
import { KEPT_CHOICES } from "./constants.ts";

const choices = new Map<string, unknown>();

/**
 * What the person has chosen last, else `initial` as it is at the time. A conversation draws only what is in sight, and
 * what comes back looks as it was left.
 */
export function useKept<Choice>(
  key: string,
  initial: Choice,
): [chosen: Choice, choose: (next: Choice) => void] {
  const [chosen, setChosen] = useState(() => choices.get(key) as Choice | undefined);
  const choose = (next: Choice) => {
    choices.delete(key);
    choices.set(key, next);
    if (choices.size > KEPT_CHOICES) choices.delete(choices.keys().next().value!);
    setChosen(() => next);
  };
  return [chosen ?? initial, choose];
}

/** Whether something long is open. */
export const useKeptOpen = (key: string, initial = false) => useKept(key, initial);
