type SearchPicker = "space" | "agent" | "type";

export interface PickerState {
  picker: SearchPicker | null;
  /** What is typed behind the sign. */
  pickerQuery: string;
  /** Where the sign begins; -1 without one. */
  prefixStart: number;
}

const SIGNS = [
  ["in:", "space"],
  // as Chinese keyboards write it
  ["in：", "space"],
  ["@", "agent"],
  ["#", "type"],
] as const;

/**
 * What a search is being narrowed to: "in:", "@" and "#" at the beginning of the last word let people choose where, of
 * whom and what they search.
 */
export function detectSearchPicker(query: string): PickerState {
  const start = query.search(/\S*$/);
  const last = query.slice(start);
  for (const [sign, picker] of SIGNS)
    if (last.startsWith(sign)) return { picker, pickerQuery: last.slice(sign.length), prefixStart: start };
  return { picker: null, pickerQuery: "", prefixStart: -1 };
}
