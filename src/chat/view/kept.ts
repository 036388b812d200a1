import { useState } from "react";
import { KEPT_CHOICES } from "./constants.ts";

const choices = new Map<string, boolean>();

/**
 * Whether something long is open: as the person has chosen, else as `initial` says at the time. A conversation draws only
 * what is in sight, and what somebody has opened is open again when it comes back.
 */
export function useKeptOpen(
  key: string,
  initial = false,
): [isOpen: boolean, setOpen: (isOpen: boolean) => void] {
  const [chosen, setChosen] = useState(() => choices.get(key));
  const choose = (next: boolean) => {
    choices.delete(key);
    choices.set(key, next);
    if (choices.size > KEPT_CHOICES) choices.delete(choices.keys().next().value!);
    setChosen(next);
  };
  return [chosen ?? initial, choose];
}
