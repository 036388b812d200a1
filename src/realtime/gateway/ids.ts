/** Tells this window from all others. */
export const WINDOW_ID = Math.random().toString(36).slice(2, 10);
let count = 0;

/** An id that no other message of this or another window carries: "req_k3v9x2qa_17". */
export function createId(prefix: "req" | "frame" | "ping"): string {
  return `${prefix}_${WINDOW_ID}_${++count}`;
}
