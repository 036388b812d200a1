import type { FieldChoice } from "./model.ts";

/** Colours that a choice may name: ten hues in five strengths. Tables store these names. */
export const CHOICE_COLOR_HEX_MAP: Readonly<Record<string, string>> = {
  blue: "#0066cc",
  blueBright: "#007bff",
  blueDark1: "#003f87",
  blueLight1: "#99ccff",
  blueLight2: "#cce5ff",
  cyan: "#0097a7",
  cyanBright: "#00bcd4",
  cyanDark1: "#006064",
  cyanLight1: "#99e4ec",
  cyanLight2: "#ccf4f8",
  gray: "#808080",
  grayBright: "#a0a0a0",
  grayDark1: "#505050",
  grayLight1: "#dcdcdc",
  grayLight2: "#f5f5f5",
  green: "#1e824c",
  greenBright: "#28a745",
  greenDark1: "#145323",
  greenLight1: "#90ee90",
  greenLight2: "#ccffcc",
  orange: "#fa8000",
  orangeBright: "#ff9f00",
  orangeDark1: "#cc5500",
  orangeLight1: "#ffcc99",
  orangeLight2: "#ffe5cc",
  pink: "#ff1493",
  pinkBright: "#ff407b",
  pinkDark1: "#c2185b",
  pinkLight1: "#ffb6c1",
  pinkLight2: "#ffe0e6",
  purple: "#800080",
  purpleBright: "#9b59b6",
  purpleDark1: "#663399",
  purpleLight1: "#cc99ff",
  purpleLight2: "#e5ccff",
  red: "#d90a19",
  redBright: "#f15646",
  redDark1: "#a30a0a",
  redLight1: "#ffa3a3",
  redLight2: "#ffd6d6",
  teal: "#00796b",
  tealBright: "#009688",
  tealDark1: "#004b44",
  tealLight1: "#80cbc4",
  tealLight2: "#b2ebf2",
  yellow: "#fcc419",
  yellowBright: "#ffd43b",
  yellowDark1: "#fab005",
  yellowLight1: "#ffec99",
  yellowLight2: "#fff3bf",
};

/** What people choose from: soft ones first, then those that stand out. */
export const CHOICE_PALETTE =
  "#FFD0CF #FCD5BC #ECDDB5 #C5E9CB #B4EAE9 #C3E2FF #E0D7FF #FAD0E6 #E0DEDA #BB565A #B3621E #987500 #348F4F #009192 #347EC4 #8168BE #AF578C #7C7A76".split(
    " ",
  );

/** The colours that choices get by themselves, in this order: most lists name states, from the first to the last. */
const SOFT = "#E0DEDA #C3E2FF #ECDDB5 #C5E9CB #E0D7FF #B4EAE9 #FCD5BC #FAD0E6".split(" ");
/** Colours that are taken only when all others are. The first, red, looks like an alarm. */
const LAST = ["#FFD0CF", ...CHOICE_PALETTE.slice(9)];
/** So much further the next field of a table begins, so that two in a row don't look alike. */
const STEP = 4;

/**
 * Choices for which nobody has picked colours: other ones than those that stand there already have, as long as there
 * are any.
 */
export function choicesNamed(
  labels: readonly string[],
  known: readonly Partial<Pick<FieldChoice, "color">>[] = [],
  /** How many fields with choices the table has before this one. */
  before = 0,
): FieldChoice[] {
  const taken = new Set(known.map(({ color }) => color));
  // a field goes on from where it has begun
  const own = SOFT.indexOf(known[0]?.color ?? "");
  const start = own < 0 ? (before * STEP) % SOFT.length : own;
  const order = [...SOFT.slice(start), ...SOFT.slice(0, start), ...LAST];
  const free = order.filter((color) => !taken.has(color));
  return labels.map((label, index) => ({
    value: label,
    label,
    color: free[index] ?? order[(known.length + index) % order.length]!,
  }));
}

/** Each with a colour: its own, else the one that it had `before`, else one that no other has. */
export function withColors(
  choices: readonly FieldChoice[],
  before: readonly FieldChoice[] = [],
  fieldsBefore = 0,
): FieldChoice[] {
  const kept = choices.map(({ color, ...choice }) => ({
    ...choice,
    color: color ?? before.find(({ value }) => value === (choice.was ?? choice.value))?.color,
  }));
  const known = kept.filter(({ color }) => color);
  const fresh = choicesNamed(
    kept.flatMap(({ label, color }) => (color ? [] : [label])),
    known,
    fieldsBefore,
  );
  return kept.map((choice) => ({ ...choice, color: choice.color ?? fresh.shift()!.color! }));
}
