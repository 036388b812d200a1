/** What a part of a Nimlet says to Norvane. Anybody may have written it. */
export interface NimletCall {
  /** The call's number, by this part's own counting. */
  nimlet: number;
  name: NimletCallName;
  args: readonly unknown[];
}

const NIMLET_CALLS = [
  "agent",
  "notify",
  "runAutomation",
  "writeRecords",
  "get",
  "set",
  /** Sends a word to the Nimlet's other parts. */
  "send",
] as const;
export type NimletCallName = (typeof NIMLET_CALLS)[number];

export type NimletWord = { answer: number; value?: unknown; error?: string } | { message: unknown };

/** Reads a message of a Nimlet's page as a call; null for whatever is none. */
export function readNimletCall(data: unknown): NimletCall | null {
  const { nimlet, name, args } = (data ?? {}) as Partial<NimletCall>;
  const isCall = Number.isSafeInteger(nimlet) && NIMLET_CALLS.some((known) => known === name);
  return isCall && Array.isArray(args) ? { nimlet: nimlet!, name: name!, args } : null;
}

/**
 * Makes `window.nimlet` in each part of a Nimlet: a function of how it speaks, which answers how it hears. It is all that
 * a Nimlet can ask for.
 */
export const NIMLET_API = `(post) => {
  const waiting = new Map(), listeners = new Set();
  let calls = 0;
  const call = (name) => (...args) => new Promise((resolve, reject) => {
    waiting.set(++calls, { resolve, reject });
    post({ nimlet: calls, name, args });
  });
  globalThis.nimlet = Object.freeze({
    ${NIMLET_CALLS.map((name) => `${name}: call("${name}")`).join(",\n    ")},
    onMessage(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  return (word) => {
    if (!word || typeof word !== "object") return;
    if ("message" in word) return listeners.forEach((listener) => listener(word.message));
    const asked = waiting.get(word.answer);
    waiting.delete(word.answer);
    if (word.error === undefined) asked?.resolve(word.value);
    else asked?.reject(new Error(word.error));
  };
}`;
