import { useRef, useState } from "react";
import { isRecord } from "#src/bridge/values.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";

interface Typed<Values> {
  /** What is stored, with what the person has typed over it. */
  values: Values;
  change: (change: Partial<Values>) => void;
  /** Forgets what was typed when it was saved; what was typed meanwhile stays. */
  forget: () => void;
  /** What was stored since the person began to write there: saving would replace it. */
  newer: Partial<Values>;
}

/** Fields of a form. Whoever looks at something else before they save finds again what they typed. */
export function useTyped<Values extends object>(name: string, stored: Values): Typed<Values> {
  type Some = Partial<Values>;
  const read = (part: string): Some => {
    const kept = readFromWindow(part);
    return isRecord(kept) ? (kept as Some) : {};
  };
  const [typed, setTyped] = useState<Some>(() => read(name));
  /** What stood there when the person began to write. */
  const [bases, setBases] = useState<Some>(() => read(`${name}:before`));
  /** The latest values, for whoever began before they were drawn, as an upload. */
  const latest = useRef({ typed, bases });
  const keep = (next: Some, before: Some) => {
    latest.current = { typed: next, bases: before };
    setTyped(next);
    setBases(before);
    keepInWindow(name, next);
    keepInWindow(`${name}:before`, before);
  };
  const pick = (from: Some, isMeant: (field: keyof Values) => boolean): Some =>
    Object.fromEntries(Object.entries(from).filter(([field]) => isMeant(field as keyof Values))) as Some;
  return {
    values: { ...stored, ...typed },
    change: (change) =>
      keep(
        { ...latest.current.typed, ...change },
        { ...pick(stored, (field) => field in change), ...latest.current.bases },
      ),
    forget() {
      const now = latest.current.typed;
      const left = pick(now, (field) => now[field] !== typed[field]);
      keep(
        left,
        pick(typed, (field) => field in left),
      );
    },
    newer: pick(stored, (field) => field in typed && ![typed[field], bases[field]].includes(stored[field])),
  };
}
