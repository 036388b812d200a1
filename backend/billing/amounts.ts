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

/** From a text that was checked before. */
export function partsOf(text: string): number {
  const [whole = "0", rest = ""] = text.split(".");
  return Number(whole) * PARTS + Number(rest.padEnd(6, "0"));
}
