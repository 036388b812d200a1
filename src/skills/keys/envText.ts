import { KEY_SERVICES } from "./services.ts";

export interface FoundKey {
  variable: string;
  service: string;
  key: string;
}

/** The keys in the text of an .env file: whatever is called a key, a token or a secret. */
export function findKeysInEnv(text: string): FoundKey[] {
  const found = new Map<string, FoundKey>();
  for (const line of text.split(/\r?\n/)) {
    const [, variable = "", value = ""] = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*(.*)$/.exec(line) ?? [];
    const quoted = /^(["'])(.*?)\1/.exec(value);
    const key = (quoted ? quoted[2]! : value.replace(/\s+#.*$/, "")).trim();
    if (!key || !/(KEY|TOKEN|SECRET)$/i.test(variable)) continue;
    const known = KEY_SERVICES.find((service) => service.variable === variable);
    found.set(variable, { variable, service: known?.id ?? variable, key });
  }
  return [...found.values()];
}
