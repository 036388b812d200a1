const pairs = (from: string, to: string) => {
  const letters = Array.from(to);
  return new Map(Array.from(from, (letter, index) => [letter, letters[index]!]));
};
const SHIFTED = {
  sub: pairs("0123456789+-−=()aeioruvx", "₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎ₐₑᵢₒᵣᵤᵥₓ"),
  sup: pairs("0123456789+-−=()ni", "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿⁱ"),
};

/**
 * What stands a little higher or lower in a page: 10<sup>6</sup> is not 106. Documents have no marks for it, but Unicode has
 * letters for most of it; the others stay as they are.
 */
export function shifted(text: string, to: "sub" | "sup"): string {
  const letters = Array.from(text, (letter) => SHIFTED[to].get(letter));
  return letters.every(Boolean) ? letters.join("") : text;
}
