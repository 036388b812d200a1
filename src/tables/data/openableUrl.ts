const SCHEME = /^[a-z][a-z\d+.-]*:/i;
const HOST_AND_PORT = /^[^\s/:]+:\d+([/?#].*)?$/;

/** What a cell's address opens in a browser; null for what is none, or would run something. */
export function normalizeOpenableUrl(text: string): string | null {
  const typed = text.trim();
  if (!typed) return null;
  const isWeb = /^https?:\/\//i.test(typed);
  const hasOtherScheme = SCHEME.test(typed) && !isWeb && !HOST_AND_PORT.test(typed);
  if (hasOtherScheme || (typed.startsWith("/") && !typed.startsWith("//"))) return null;
  const url = isWeb ? typed : typed.startsWith("//") ? `https:${typed}` : `https://${typed}`;
  const { protocol } = URL.parse(url) ?? {};
  return protocol === "http:" || protocol === "https:" ? url : null;
}
