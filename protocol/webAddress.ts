/**
 * The web address that begins at this place of a text, without the marks that belong to the sentence around it. Empty
 * where none does.
 */
export function webAddressAt(text: string, place: number): string {
  if (/[a-z\d]/i.test(text[place - 1] ?? "")) return "";
  ADDRESS.lastIndex = place;
  const [found = ""] = ADDRESS.exec(text) ?? [];
  let address = found.replace(/[\\.,:;!?'*_~\]]+$/, "");
  // "(see https://example.org)"
  while (address.endsWith(")") && !address.includes("(")) address = address.replace(/[).,:;!?'*_~]+$/, "");
  return /\/\/[^/]/.test(address) ? address : "";
}

/** Up to a blank or the first Chinese sign, which people write right behind it. */
const ADDRESS = /https?:\/\/[^\s<>"`|\]\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]+/y;
