/**
 * Files know colours by their digits. Decks, above all those of agents, also have "white", and whatever else browsers
 * draw.
 */

const NAMED = /(?:^fill|[cC]olor|Mask)$/;
const KNOWN = /^(?:#|rgba?\(\s*\d+\s*,\s*\d+\s*,\s*\d+\s*(?:,\s*[\d.]+\s*)?\)$|none$|transparent$|$)/i;

/** All that is drawn of a part of a deck, in colours that exporters read. */
export function withPlainColors<Value>(value: Value, name = ""): Value {
  if (typeof value === "string") return (NAMED.test(name) ? plainColor(value) : value) as Value;
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((each: unknown) => withPlainColors(each)) as Value;
  const fields = Object.entries(value).map(([key, each]) => [key, withPlainColors(each as unknown, key)]);
  return Object.fromEntries(fields) as Value;
}

const known = new Map<string, string>();

export function plainColor(color: string): string {
  const text = color.trim();
  if (KNOWN.test(text)) return color;
  const plain = known.get(text) ?? drawnColor(text);
  known.set(text, plain);
  return plain;
}

/** A colour as the browser paints it. */
function drawnColor(text: string): string {
  const context = document.createElement("canvas").getContext("2d", { willReadFrequently: true });
  if (!context || !CSS.supports("color", text)) return text;
  context.fillStyle = text;
  context.fillRect(0, 0, 1, 1);
  const [red, green, blue, alpha = 0] = context.getImageData(0, 0, 1, 1).data;
  return `rgba(${red}, ${green}, ${blue}, ${Math.round((alpha / 255) * 1000) / 1000})`;
}
