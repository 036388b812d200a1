import type { NimletDetail } from "#protocol/api/nimlet.ts";
import { NIMLET_API } from "#protocol/nimlets/calls.ts";
import { ITEMS_VARIABLE } from "./variables.ts";

/** Words with their numbers, which a Nimlet's frame hears until it has said that it has them. */
export interface NumberedWords {
  norvaneWords: readonly (readonly [number: number, word: unknown])[];
}

/**
 * One of a Nimlet's own parts as a page for a closed frame, with all that it may call. Such a frame has no storage: it
 * begins with the items given here, and hands over those that change.
 */
export function nimletPage(
  { panel_html, background_script }: NimletDetail,
  part: "panel" | "background",
  items: Readonly<Record<string, string>>,
): string {
  const stored = JSON.stringify(items).replaceAll("<", "\\u003c");
  const api = `<script>(${AROUND})(${NIMLET_API}, ${stored}, ${JSON.stringify(ITEMS_VARIABLE)})</script>`;
  if (part === "background")
    return `<!doctype html>${api}<script>${background_script.replaceAll(/<(\/script|!--)/gi, "\\x3c$1")}</script>`;
  const [doctype = ""] = /^\s*<!doctype[^>]*>/i.exec(panel_html) ?? [];
  return `${doctype || "<!doctype html>"}${api}${panel_html.slice(doctype.length)}`;
}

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
  const changed = new Set();
  const change = (key) => {
    if (changed.size === 0) queueMicrotask(() => {
      const changes = Object.fromEntries([...changed].map((each) => [each, items.get(each) ?? null]));
      changed.clear();
      nimlet.set(name, changes).catch(() => {});
    });
    changed.add(key);
  };
  const storage = {
    getItem: (key) => items.get(String(key)) ?? null,
    setItem: (key, value) => (items.set(String(key), String(value)), change(String(key))),
    removeItem: (key) => void (items.delete(String(key)) && change(String(key))),
    clear: () => [...items.keys()].forEach(storage.removeItem),
    key: (index) => [...items.keys()][index] ?? null,
    get length() { return items.size; },
  };
  Object.defineProperty(globalThis, "localStorage", { value: storage });
}`;
