import { useState } from "react";

/** What a dialog is about, also while it closes and that has gone already. */
export function useLastGiven<Value>(value: Value | null): Value | null {
  const [last, setLast] = useState(value);
  if (value && value !== last) setLast(value);
  return value ?? last;
}
