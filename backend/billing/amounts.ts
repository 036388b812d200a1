/** Credits are stored as whole millionths, so that sums are exact, and travel as decimal texts. */
const PARTS = 1_000_000;

export const toParts = (credits: number): number => Math.round(credits * PARTS);

/** "12.5" for 12,500,000 millionths. */
export function textOf(parts: number): string {
  const whole = Math.trunc(Math.abs(parts) / PARTS);
  const rest = String(Math.abs(parts) % PARTS)
    .padStart(6, "0")
    .replace(/0+$/, "");
  return `${parts < 0 ? "-" : ""}${whole}${rest && `.${rest}`}`;
}

/** Money is stored as whole fen: "19.90" for 1990. */
export function yuanOf(fen: number): string {
  const whole = Math.trunc(Math.abs(fen) / 100);
  return `${fen < 0 ? "-" : ""}${whole}.${String(Math.abs(fen) % 100).padStart(2, "0")}`;
}

/** An amount in fen, from a text that was checked before: in fractions, "19.99" times 100 isn't 1999. */
export function fenOf(yuan: string): number {
  const [whole = "0", rest = ""] = yuan.split(".");
  return Number(whole) * 100 + Number(rest.padEnd(2, "0"));
}

/** Credits in millionths, from a text that was checked before. */
export function partsOf(text: string): number {
  const [whole = "0", rest = ""] = text.split(".");
  return Number(whole) * PARTS + Number(rest.padEnd(6, "0"));
}
