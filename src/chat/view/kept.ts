import { useState } from "react";
import { KEPT_CHOICES } from "./constants.ts";

const choices = new Map<string, boolean>();

/**
 * Whether something long is open. A conversation draws only what is in sight: what somebody has opened is open again
 * when it comes back.
 */
export function useKeptOpen(
  key: string,
  initial = false,
): [isOpen: boolean, setOpen: (isOpen: boolean) => void] {
  const [isOpen, setOpen] = useState(() => choices.get(key) ?? initial);
  const choose = (next: boolean) => {
    choices.delete(key);
    choices.set(key, next);
    if (choices.size > KEPT_CHOICES) choices.delete(choices.keys().next().value!);
    setOpen(next);
  };
  return [isOpen, choose];
}
