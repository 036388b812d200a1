/** The name of a provider within its organisation is no longer than this. */
const MAX_LENGTH = 64;

export interface KeySuggestionOptions {
  /** The address where services of this type usually are. */
  officialBaseUrl?: string | undefined;
  existingKeys?: readonly string[];
}

/** A name for a new provider that no other one has: "openai", "openai-2", "openai-models-example-com". */
export function suggestProviderKey(
  providerType: string,
  baseUrl: string,
  { officialBaseUrl = "", existingKeys = [] }: KeySuggestionOptions = {},
): string {
  const name = normalizeKey(providerType) || "openai";
  const host = hostOf(baseUrl);
  const candidate = !host || host === hostOf(officialBaseUrl) ? name : normalizeKey(`${name}-${host}`);
  const taken = new Set(existingKeys.map((key) => key.trim().toLowerCase()));
  if (!taken.has(candidate)) return candidate;
  for (let number = 2; number < 100; number++) {
    const numbered = withSuffix(candidate, `-${number}`);
    if (!taken.has(numbered)) return numbered;
  }
  return withSuffix(candidate, `-${Date.now().toString(36)}`);
}

const withSuffix = (key: string, suffix: string) => key.slice(0, MAX_LENGTH - suffix.length) + suffix;

/** Letters, digits, ".", "_" and "-", beginning with a letter or a digit. */
const normalizeKey = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9._]+/g, "-")
    .replace(/^[^a-z0-9]+/, "")
    .slice(0, MAX_LENGTH)
    .replace(/-+$/, "");

const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).host : "");
