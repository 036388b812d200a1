/** A font of this machine. */
export interface LocalFontInfo {
  family: string;
  fullName?: string;
  postscriptName?: string;
  source: "local-font-access" | "canvas-detection";
}

/** What the browser tells of a font; only some browsers do, and only when the person allows it. */
interface FontData {
  family: string;
  fullName?: string;
  postscriptName?: string;
}

/** Looked for one by one where the browser doesn't tell which fonts there are. */
const SYSTEM_FONT_CANDIDATES: readonly string[] = `
  PingFang SC, Microsoft YaHei, Noto Sans CJK SC, Noto Sans SC, Source Han Sans SC, SimHei, SimSun,
  KaiTi, FangSong, DengXian, STKaiti, STSong, STFangsong, WenQuanYi Micro Hei, PingFang TC,
  Microsoft JhengHei, Hiragino Sans, Yu Gothic, Meiryo, Malgun Gothic, Inter, Arial, Helvetica,
  Helvetica Neue, Calibri, Segoe UI, Roboto, Verdana, Tahoma, Trebuchet MS, Century Gothic, Gill Sans,
  Futura, Avenir, Open Sans, Noto Sans, DejaVu Sans, Liberation Sans, Ubuntu, Impact, Comic Sans MS,
  Times New Roman, Georgia, Cambria, Garamond, Palatino, Baskerville, Noto Serif, DejaVu Serif,
  Liberation Serif, Courier New, Consolas, Menlo, Monaco, Cascadia Code, DejaVu Sans Mono,
  Liberation Mono`
  .trim()
  .split(/,\s+/);

let detected: Promise<LocalFontInfo[]> | undefined;

/**
 * The fonts of this machine, found out once. To be called when the person has pressed something: else the browser refuses
 * for good without asking them.
 */
export function detectLocalFonts(): Promise<LocalFontInfo[]> {
  detected ??= readFonts();
  return detected;
}

async function readFonts(): Promise<LocalFontInfo[]> {
  if (typeof window === "undefined") return [];
  const { queryLocalFonts } = window as { queryLocalFonts?: () => Promise<readonly FontData[]> };
  try {
    if (queryLocalFonts) return familiesOf(await queryLocalFonts.call(window));
  } catch {
    // the person doesn't want it told
  }
  return SYSTEM_FONT_CANDIDATES.filter(probeFontByCanvas).map((family) => ({
    family,
    source: "canvas-detection",
  }));
}

/** The first font of each family. */
function familiesOf(fonts: readonly FontData[]): LocalFontInfo[] {
  const families = new Map<string, LocalFontInfo>();
  for (const { family: name, fullName, postscriptName } of fonts) {
    const family = name.trim();
    if (!family || families.has(family.toLowerCase())) continue;
    families.set(family.toLowerCase(), {
      family,
      ...(fullName && { fullName }),
      ...(postscriptName && { postscriptName }),
      source: "local-font-access",
    });
  }
  return [...families.values()];
}

const SAMPLE = "abcdefghijklmnopqrstuvwxyz0123456789中文测试";
const probed = new Map<string, boolean>();

/** A font that is there makes a text wider or narrower than the one that stands in for it. */
export function probeFontByCanvas(family: string): boolean {
  const known = probed.get(family);
  if (known !== undefined) return known;
  if (typeof document === "undefined") return false;
  try {
    const canvas = document.createElement("canvas").getContext("2d");
    if (!canvas) return false;
    const widthIn = (fonts: string) => {
      canvas.font = `72px ${fonts}`;
      return canvas.measureText(SAMPLE).width;
    };
    const isThere = ["monospace", "sans-serif"].some(
      (baseline) => Math.abs(widthIn(`"${family}", ${baseline}`) - widthIn(baseline)) > 0.5,
    );
    probed.set(family, isThere);
    return isThere;
  } catch {
    return false;
  }
}
