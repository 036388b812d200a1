import { useState } from "react";
import { isRecord } from "#src/bridge/values.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";

/**
 * What is stored, with what the person has typed over it: whoever looks at something else before they save finds that
 * again. The last of the three forgets it once it is saved, but not what was typed meanwhile.
 */
export function useTyped<Values extends object>(
  name: string,
  stored: Values,
): [Values, (change: Partial<Values>) => void, () => void] {
  const [typed, setTyped] = useState<Partial<Values>>(() => {
    const kept = readFromWindow(name);
    return isRecord(kept) ? (kept as Partial<Values>) : {};
  });
  const keep = (next: Partial<Values>) => {
    setTyped(next);
    keepInWindow(name, next);
  };
  const forget = () => {
    const latest = readFromWindow(name);
    const left = Object.entries(isRecord(latest) ? latest : {}).filter(
      ([key, value]) => value !== typed[key as keyof Values],
    );
    keep(Object.fromEntries(left) as Partial<Values>);
  };
  return [{ ...stored, ...typed }, (change) => keep({ ...typed, ...change }), forget];
}
