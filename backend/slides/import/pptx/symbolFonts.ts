/**
 * Fonts of signs have them in the places of letters: an arrow lies where "à" would be. Only their own fonts show them,
 * which few machines have, so that they become the signs that all fonts know.
 */

type Signs = ReadonlyMap<number, string>;

/** The signs of a font, by the number of the letter in whose place the first one lies. */
const signs = (...parts: readonly [first: number, signs: string][]): Signs =>
  new Map(parts.flatMap(([first, text]) => Array.from(text, (sign, at) => [first + at, sign] as const)));

const SYMBOL = signs(
  [0x22, "∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼"],
  [0xa0, "€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊〈®©™∑"],
  [0xf1, "〉∫"],
);

const WINGDINGS = signs(
  [
    0x21,
    "✏✂✁👓🔔📖🕯☎✆✉📨📪📫📬📭📁📂📄📃📑🗄⏳⌨🖱🖲💻💽💾📀✇✍✍✌👌👍👎☜☞☝☟✋☺😐☹💣☠⚐🚩✈☼💧❄✝✞✠✠✡☪☯ॐ☸♈♉♊♋♌♍♎♏♐♑♒♓&&●❍■□◻❑❒◆⧫◆❖◆⌧⍓⌘❀✿❝❞",
  ],
  [0x80, "⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿"],
  [0x9e, "·•▪○◯○◉◎○▪◻✦✦★✶✴✹✵⌖⌖⟡⌑❓✪✰🕐🕑🕒🕓🕔🕕🕖🕗🕘🕙🕚🕛"],
  [0xd5, "⌫⌦◀➢▲▼←➲↑↓←→↑↓↖↗↙↘⬅➔⬆⬇↖↗↙↘⇦⇨⇧⇩⇔⇳⇖⇗⇙⇘▭▫✗✓☒☑⊞"],
);

/** The signs of other fonts with which lists begin. */
const FONTS: readonly [name: RegExp, signs: Signs][] = [
  [/^symbol$/i, SYMBOL],
  [/^wingdings$/i, WINGDINGS],
  [/^wingdings 2$/i, signs([0x4f, "✗✓☒☑"], [0x95, "••●●"])],
  [/^wingdings 3$/i, signs([0x70, "▲▼△▽◀▶◁▷◣◢◤◥◂▸▴▾"])],
  [/^webdings$/i, signs([0x33, "◀▶▲▼"], [0x59, "♥"], [0x61, "✔"], [0x67, "■"], [0x6e, "●"], [0x72, "✖"])],
];

const signsOf = (font: string | undefined): Signs | undefined =>
  FONTS.find(([name]) => name.test(font?.trim() ?? ""))?.[1];

/** Where such signs are kept when a text must not be taken for letters. */
const KEPT_FROM = 0xf000;
const BLANK = 0x20;

export const isSymbolFont = (font: string | undefined): boolean => signsOf(font) !== undefined;

/** `font` is that of the letters; `symbolFont` only that of signs among them. */
export function withShownSigns(
  text: string,
  font: string | undefined,
  symbolFont: string | undefined,
): string {
  const all = signsOf(font);
  const kept = signsOf(symbolFont) ?? all ?? WINGDINGS;
  return Array.from(text, (letter) => {
    const code = letter.codePointAt(0)!;
    if (code >= KEPT_FROM && code <= KEPT_FROM + 0xff) return kept.get(code - KEPT_FROM) ?? "•";
    return all && code > BLANK ? (all.get(code) ?? "•") : letter;
  }).join("");
}
