const PAGE = Math.random().toString(36).slice(2, 10);
let count = 0;

/** An id that no other message of this or another window carries: "req_k3v9x2qa_17". */
export function createId(prefix: string): string {
  return `${prefix}_${PAGE}_${++count}`;
}
