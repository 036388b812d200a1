import { useRef, useState } from "react";
import type { Entry } from "./entries.ts";

type Chosen = ReadonlyMap<string, Entry>;
const NOTHING: Chosen = new Map();

/** The entries that the person has ticked, for doing something with all of them. */
export function useChoice() {
  const [chosen, setChosen] = useState(NOTHING);
  const [isChoosing, setChoosing] = useState(false);
  const anchor = useRef(0);

  const change = (next: Chosen) => {
    setChosen(next);
    setChoosing(isChoosing || next.size > 0);
  };
  return {
    chosen,
    isChoosing,
    /** Notes the entry from which Shift reaches to another one. */
    noteAnchor(at: number) {
      anchor.current = at;
    },
    rangeTo: (at: number) => [Math.min(anchor.current, at), Math.max(anchor.current, at)] as const,
    toggle(entry: Entry, at: number) {
      anchor.current = at;
      const next = new Map(chosen);
      if (!next.delete(entry.id)) next.set(entry.id, entry);
      change(next);
    },
    /** Chooses these entries in the place of what was chosen before. */
    choose: (entries: readonly Entry[]) => change(new Map(entries.map((entry) => [entry.id, entry]))),
    begin: () => setChoosing(true),
    end() {
      setChosen(NOTHING);
      setChoosing(false);
    },
  };
}
