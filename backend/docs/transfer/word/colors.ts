/** The colours of words would be passed over, so that signs around the words tell them. */
export const withSignedColors = (xml: string): string =>
  xml.replace(COLORED, (run: string, look: string) => {
    // links have a colour of their own here
    const colors = /<w:rStyle w:val="(?:Internet|Hyper)/.test(look) ? "" : colorsOf(look);
    if (!colors) return run;
    return run.replace(
      /(<w:t(?:\s[^>]*)?>)([^<]+)/g,
      `$1${COLOR.start}${colors}${COLOR.end}$2${COLOR.close}`,
    );
  });

const COLORED =
  /<w:r(?:\s[^>]*)?>\s*<w:rPr>((?:(?!<\/w:rPr>)[^])*<w:(?:color|highlight|shd)\s(?:(?!<\/w:rPr>)[^])*)<\/w:rPr>(?:(?!<\/w:r>)[^])*/g;
const COLOR = { start: "\uE004", end: "\uE005", close: "\uE006" };

function colorsOf(run: string): string {
  // what it looked like before somebody changed that
  const [look = ""] = run.split("<w:rPrChange");
  const [, text] = /<w:color\s[^>]*?w:val="([\dA-F]{6})"/i.exec(look) ?? [];
  const [, fill] = /<w:shd\s[^>]*?w:fill="([\dA-F]{6})"/i.exec(look) ?? [];
  const [, pen = ""] = /<w:highlight\s[^>]*?w:val="(\w+)"/.exec(look) ?? [];
  const background = PENS[pen.replace("dark", "").toLowerCase()] ?? (fill && `#${fill}`);
  return [text && `color:#${text}`, background && `background-color:${background}`].filter(Boolean).join(";");
}

/** The colours of highlighters, light and dark ones alike. */
const PENS: Record<string, string> = {
  yellow: "yellow",
  green: "green",
  cyan: "blue",
  blue: "blue",
  magenta: "pink",
  red: "red",
  gray: "gray",
  lightgray: "gray",
};

/** The page that was made of it, with styles in place of the signs. */
export const withColors = (html: string) =>
  html.replace(/\uE004([\w#:;-]+)\uE005([^\uE006]*)\uE006/g, '<span style="$1">$2</span>');
