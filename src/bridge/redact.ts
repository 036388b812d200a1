/**
 * Masks secrets and personal data in text that leaves the page: log lines, error reports, diagnostics.
 * Every pattern starts at a fixed place, so that a long line of encoded data costs one pass and no more.
 */
export function redactDiagnosticsText(text: string): string {
  return RULES.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), String(text));
}

/** Finds names of secrets, also at the end of longer ones: `accessToken`, `new_password`, `X-Api-Key`. */
const SECRET_NAME = "(?:password|passwd|pwd|secret|token|api[_-]?key|authorization)";
/** Quotes stand behind backslashes where JSON text lies inside a JSON text. */
const QUOTE = String.raw`\\*["']`;
const SEPARATOR = String.raw`(?:${QUOTE})?\s*[:=]\s*`;

const RULES: [RegExp, string][] = [
  [/\b(bearer\s+)[\w.~+/=-]{8,}/gi, "$1<redacted>"],
  // quoted values end at the same quote that opened them, so blanks and inner quotes belong to the secret
  [secretPattern(String.raw`(${QUOTE})[^\n]{4,}?(?<!\\)\2`, `(?:${SECRET_NAME}|cookie)`), "$1$2<redacted>$2"],
  [secretPattern(String.raw`(?:(?:bearer|basic)\s+)?[^\s"',;&\\)}\]]{4,}`, SECRET_NAME), "$1<redacted>"],
  // a cookie header holds several pairs and ends with its line
  [secretPattern(String.raw`[^\n"'\\]{4,}`, "cookie"), "$1<redacted>"],
  // whoever has an invitation's link may join by it
  [/(\/(?:invite|invitations\/link)\/)[\w-]{8,}/g, "$1<redacted>"],
  [/(?<![\w+/-])eyJ[\w+/=-]*\.[\w+/=-]+\.[\w+/=-]+/g, "<redacted-jwt>"],
  [/(?<![\w.%+-])([\w.%+-])[\w.%+-]*@([a-z0-9-]+(?:\.[a-z0-9-]+)+)/gi, "$1***@$2"],
  [/(?<!\d)(1[3-9]\d)\d{4}(\d{4})(?!\d)/g, "$1****$2"],
  // the blanks of a user name belong to it only when a path goes on behind them
  [
    /((?:\/Users|\/home|\b[a-z]:(?:\\+|\/)Users)(?:\\+|\/))(?:[^\s\\/"']+(?: [^\s\\/"']+){0,3}(?=[\\/])|[^\s\\/"',;:)]+)/gi,
    "$1<user>",
  ],
];

function secretPattern(value: string, name: string): RegExp {
  return new RegExp(`(${name}${SEPARATOR})${value}`, "gi");
}
