import type { NimletDetail } from "#protocol/api/nimlet.ts";
import { NIMLET_API } from "#protocol/nimlets/calls.ts";

/** What its frame hears: words with their numbers, until it has said that it has them. */
export interface NumberedWords {
  norvaneWords: readonly (readonly [number: number, word: unknown])[];
}

/**
 * One of a Nimlet's own parts as a page for a closed frame, with all that it may call. Such a frame has no storage: what
 * the part keeps there lies among the Nimlet's variables.
 */
export function nimletPage(
  { panel_html, background_script }: NimletDetail,
  part: "panel" | "background",
  variables: Readonly<Record<string, unknown>>,
): string {
  const stored = JSON.stringify(variables[STORAGE] ?? {}).replaceAll("<", "\\u003c");
  const api = `<script>(${AROUND})(${NIMLET_API}, ${stored}, ${JSON.stringify(STORAGE)})</script>`;
  if (part === "background")
    return `<!doctype html>${api}<script>${background_script.replaceAll(/<(\/script|!--)/gi, "\\x3c$1")}</script>`;
  const [doctype = ""] = /^\s*<!doctype[^>]*>/i.exec(panel_html) ?? [];
  return `${doctype || "<!doctype html>"}${api}${panel_html.slice(doctype.length)}`;
}

const STORAGE = "localStorage";

const AROUND = `(makeApi, stored, name) => {
  const hear = makeApi((call) => parent.postMessage(call, "*"));
  let last = 0;
  addEventListener("message", ({ source, data }) => {
    if (source !== parent || !Array.isArray(data?.norvaneWords)) return;
    for (const [number, word] of data.norvaneWords) if (number > last) {
      last = number;
      hear(word);
    }
    if (data.norvaneWords.length > 0) parent.postMessage({ norvaneHeard: last }, "*");
  });
  const items = new Map(Object.entries(stored));
  const save = () => void nimlet.set(name, Object.fromEntries(items)).catch(() => {});
  const storage = {
    getItem: (key) => items.get(String(key)) ?? null,
    setItem: (key, value) => (items.set(String(key), String(value)), save()),
    removeItem: (key) => (items.delete(String(key)), save()),
    clear: () => (items.clear(), save()),
    key: (index) => [...items.keys()][index] ?? null,
    get length() { return items.size; },
  };
  Object.defineProperty(globalThis, "localStorage", { value: storage });
}`;
