/*
 * Works out one spreadsheet formula, reading its cells through a callback. The text is first cut
 * into tokens; an Evaluation then walks them once by recursive descent and reckons as it goes, so
 * there is no syntax tree. Three outcomes stay apart all along: a value, FAULT for an error that
 * the sheet itself would show, and undefined for what can't be known. A range stays a list until
 * an operator or the end asks for one value, while functions get the list itself. The token
 * position is the state that the parsing methods share.
 */
import { columnName, placeOf } from "./places.ts";

/** What spreadsheet programs show as "#DIV/0!" or "#VALUE!". */
export const FAULT = { name: "fault" } as const;
/**
 * FAULT is told by identity (=== and includes), so a cell reader has to hand over this very
 * object, not a copy.
 */
type Fault = typeof FAULT;

export type Value = number | string | boolean | Date | null | Fault;
/** Nothing where the value can't be known here, such as that of a cell which wasn't read. */
export type Evaluated<Found = Value> = { value: Found } | undefined;
/**
 * Gets references in capitals without "$". An empty cell has to come back as { value: null },
 * since undefined makes the whole range unknown.
 */
export type CellReader = (reference: string) => Evaluated;

/** A list is what cells hold: many functions pass over their texts and gaps, but not over those of a formula itself. */
type Operand = Evaluated<Value | Value[]>;

const MAX_FORMULA_LENGTH = 4_096;
/**
 * Bounds the recursion as well, since each nested sign, bracket or call uses up at least one
 * token.
 */
const MAX_FORMULA_TOKENS = 512;
const MAX_RANGE_CELLS = 10_000;

/**
 * Works out a formula with the functions that most sheets use; of cells of the same sheet only. What it answers is what
 * spreadsheet programs show, or nothing.
 */
export function evaluateFormula(formula: string, readCell: CellReader): Evaluated {
  const text = formula.replace(/^=/, "");
  const tokens = text.length <= MAX_FORMULA_LENGTH ? tokenizeFormula(text) : undefined;
  if (!tokens) return undefined;
  try {
    const value = scalar(new Evaluation(tokens, readCell).run());
    // an empty cell's value is 0 elsewhere
    return value === undefined ? undefined : { value: value ?? 0 };
  } catch (error) {
    if (error instanceof Misspelt) return undefined;
    throw error;
  }
}

interface Token {
  kind: "text" | "number" | "cell" | "name" | "sign" | "end";
  text: string;
}

/**
 * Order matters: a cell is tried before a name, and "<=" before "<", or the shorter sign would
 * win. The y flag makes each match start where the last one ended, so a sign that fits nothing is
 * noticed instead of skipped.
 */
const TOKEN =
  /\s*(?:"(?<text>(?:[^"]|"")*)"|(?<number>(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?)|(?<cell>\$?[A-Za-z]{1,3}\$?\d+)|(?<name>[A-Za-z_][\w.]*)|(?<sign><=|>=|<>|[-+*/^&=<>(),;:]))/y;

/** Parts a formula; nothing for signs that no formula here has. "LOG10" is a cell, too. */
function tokenizeFormula(formula: string): Token[] | undefined {
  const text = formula.trimEnd();
  const tokens: Token[] = [];
  // TOKEN is shared by all calls and keeps its position after a match, so it has to start at 0
  // again.
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < text.length) {
    const groups = tokens.length < MAX_FORMULA_TOKENS ? TOKEN.exec(text)?.groups : undefined;
    // Only the group that matched is defined. It may be an empty text, so it is compared with
    // undefined and not tested for truth.
    const [kind, found] = Object.entries(groups ?? {}).find(([, part]) => part !== undefined) ?? [];
    if (!kind || found === undefined) return undefined;
    tokens.push({ kind: kind as Token["kind"], text: READ[kind]?.(found) ?? found });
  }
  return [...tokens, { kind: "end", text: "" }];
}

const READ: Partial<Record<string, (found: string) => string>> = {
  text: (found) => found.replaceAll('""', '"'),
  cell: (found) => found.replaceAll("$", "").toUpperCase(),
  name: (found) => found.toUpperCase(),
};

/** Thrown for a text that is no formula, whatever the cells hold. */
class Misspelt extends Error {}

/** Reads and reckons in one go, from what binds least to what binds most. */
class Evaluation {
  readonly #tokens: Token[];
  readonly #readCell: CellReader;
  /**
   * Index of the token that comes next. Stepping over the "end" token is followed by a throw, so
   * #next has one to return.
   */
  #at = 0;

  constructor(tokens: Token[], readCell: CellReader) {
    this.#tokens = tokens;
    this.#readCell = readCell;
  }

  /**
   * Tokens left over mean that the text is no formula: in "1 2" the first number is a whole
   * result, and 2 remains.
   */
  run(): Operand {
    const result = this.#comparison();
    if (this.#next.kind !== "end") throw new Misspelt();
    return result;
  }

  get #next(): Token {
    return this.#tokens[this.#at]!;
  }

  #takeSign(signs: readonly string[]): string | undefined {
    const { kind, text } = this.#next;
    if (kind !== "sign" || !signs.includes(text)) return undefined;
    this.#at++;
    return text;
  }

  /**
   * Each level names its signs and asks the next tighter one for operands: comparison, &, + and -,
   * * and /, ^, then a leading sign.
   */
  #comparison(): Operand {
    return this.#chain(["=", "<>", "<=", ">=", "<", ">"], () => this.#concatenation(), compare);
  }

  #concatenation(): Operand {
    return this.#chain(
      ["&"],
      () => this.#sum(),
      (_, left, right) => joined([left, right]),
    );
  }

  #sum(): Operand {
    return this.#chain(["+", "-"], () => this.#product(), reckon);
  }

  #product(): Operand {
    return this.#chain(["*", "/"], () => this.#power(), reckon);
  }

  #power(): Operand {
    return this.#chain(["^"], () => this.#signed(), reckon);
  }

  /**
   * Joins operands from the left: 2^3^2 is (2^3)^2 = 64. With no sign the operand is returned
   * untouched, so the range in SUM(A1:A3) arrives as a list. The right side is parsed even when
   * the left is unknown, because its tokens have to be used up.
   */
  #chain(
    signs: readonly string[],
    operand: () => Operand,
    combine: (sign: string, left: Value, right: Value) => Value | undefined,
  ): Operand {
    let left = operand();
    for (let sign = this.#takeSign(signs); sign; sign = this.#takeSign(signs)) {
      const [one, other] = [scalar(left), scalar(operand())];
      left = one === undefined || other === undefined ? undefined : found(combine(sign, one, other));
    }
    return left;
  }

  /**
   * A leading sign is reckoned as 0 + x or 0 - x, before any power: -2^2 is (0-2)^2 = 4. It calls
   * itself, so "--2" works too.
   */
  #signed(): Operand {
    const sign = this.#takeSign(["+", "-"]);
    if (!sign) return this.#primary();
    const value = scalar(this.#signed());
    return value === undefined ? undefined : found(reckon(sign, 0, value));
  }

  #primary(): Operand {
    const { kind, text } = this.#next;
    this.#at++;
    if (kind === "number") return { value: Number(text) };
    if (kind === "text") return { value: text };
    // A lone cell also becomes a list of one, which lets functions tell A2 from a value written in
    // the formula.
    if (kind === "cell") return this.#range(text, this.#takeSign([":"]) ? this.#next : undefined);
    if (kind === "sign" && text === "(") {
      const inner = this.#comparison();
      this.#expect(")");
      return inner;
    }
    if (kind !== "name") throw new Misspelt();
    // The arguments are worked out before the call, so IF reads the cells of both branches, and a
    // misspelt one spoils the whole formula.
    if (this.#takeSign(["("])) return call(text, this.#arguments());
    if (text !== "TRUE" && text !== "FALSE") throw new Misspelt();
    return { value: text === "TRUE" };
  }

  #arguments(): Operand[] {
    if (this.#takeSign([")"])) return [];
    const found = [this.#comparison()];
    while (this.#takeSign([",", ";"])) found.push(this.#comparison());
    this.#expect(")");
    return found;
  }

  #expect(sign: string) {
    if (!this.#takeSign([sign])) throw new Misspelt();
  }

  #range(from: string, to: Token | undefined): Operand {
    if (to && to.kind !== "cell") throw new Misspelt();
    if (to) this.#at++;
    const references = cellsBetween(from, to?.text ?? from);
    if (!references) return undefined;
    const values: Value[] = [];
    for (const reference of references) {
      const cell = this.#readCell(reference);
      if (!cell) return undefined;
      values.push(cell.value);
    }
    return { value: values };
  }
}

/** The cells between two corners, row by row; nothing for more than anybody should read. */
function cellsBetween(from: string, to: string): string[] | undefined {
  const [one, other] = [placeOf(from), placeOf(to)];
  const [top, bottom] = [Math.min(one.row, other.row), Math.max(one.row, other.row)];
  const [left, right] = [Math.min(one.column, other.column), Math.max(one.column, other.column)];
  const width = right - left + 1;
  const count = (bottom - top + 1) * width;
  // Checked before the list is built: A1:ZZ1000 would be 702 * 1000 = 702,000 cells.
  if (count > MAX_RANGE_CELLS) return undefined;
  return Array.from({ length: count }, (_, at) => {
    return `${columnName(left + (at % width))}${top + Math.floor(at / width)}`;
  });
}

/** The one value of an operand; of several cells none is meant. */
function scalar(operand: Operand): Value | undefined {
  const value = operand?.value;
  return Array.isArray(value) ? (value.length === 1 ? value[0] : undefined) : value;
}

const found = (value: Value | undefined): Operand => (value === undefined ? undefined : { value });

/** Computers reckon with more digits than spreadsheet programs mean: 1.005 is a little less to them. */
const meant = (number: number) => Number(number.toPrecision(15));

/**
 * A fault outranks an unknown part. Numbers are written with 15 digits, so 0.1*3 gives "0.3" and
 * not "0.30000000000000004"; an empty cell adds nothing.
 */
function joined(values: readonly (Value | undefined)[]): Value | undefined {
  if (values.includes(FAULT)) return FAULT;
  // how a day is written as a number, only its own program knows
  if (values.some((value) => value === undefined || value instanceof Date)) return undefined;
  return values
    .map((value) =>
      typeof value === "number" ? String(meant(value)) : typeof value === "string" ? value : textOf(value),
    )
    .join("");
}

const textOf = (value: unknown) => (typeof value === "boolean" ? String(value).toUpperCase() : "");

/**
 * "3" is 3 and TRUE is 1. A text without a digit is a FAULT; one with digits in another form is
 * unknown, and so is a date.
 */
function numberOf(value: Value): number | Fault | undefined {
  if (value === null) return 0;
  if (typeof value === "string") {
    if (/^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)\s*$/.test(value)) return Number(value);
    // "5 %", "1,50" and "3 May" are numbers to some programs
    return /\d/.test(value) ? undefined : FAULT;
  }
  if (value instanceof Date) return undefined;
  if (typeof value === "number" && !Number.isFinite(value)) return FAULT;
  return value === FAULT ? value : Number(value);
}

function truthOf(value: Value): boolean | Fault | undefined {
  if (typeof value === "string") return /^(?:true|false)$/i.test(value) ? /t/i.test(value) : FAULT;
  const number = numberOf(value);
  return typeof number === "number" ? number !== 0 : number;
}

/** The order of values by kind: numbers come before texts, and these before TRUE and FALSE. */
const ORDER = ["number", "string", "boolean"];

/**
 * An empty cell takes the kind of the other side, so A2="" and A2=0 both hold. Different kinds are
 * ordered by ORDER: 1="1" is false and 1<"x" is true. Texts ignore case, and numbers are cut to 15
 * digits, which makes 0.1+0.2=0.3 true.
 */
function compare(sign: string, left: Value, right: Value): Value | undefined {
  if (left === FAULT || right === FAULT) return FAULT;
  const [one, other] = [left ?? emptyLike(right), right ?? emptyLike(left)].map((value) =>
    value instanceof Date ? value.getTime() : typeof value === "number" ? meant(value) : value,
  ) as [number | string | boolean, number | string | boolean];
  // A date and a number can't be compared, as the milliseconds here aren't the number that a
  // spreadsheet uses for the day. A date and a text can: their kinds decide.
  if (left instanceof Date !== right instanceof Date && typeof one === typeof other) return undefined;
  const order =
    typeof one !== typeof other
      ? ORDER.indexOf(typeof one) - ORDER.indexOf(typeof other)
      : typeof one === "string"
        ? one.toLowerCase().localeCompare(String(other).toLowerCase())
        : Number(one) - Number(other);
  const isEqual = order === 0;
  if (sign === "=") return isEqual;
  if (sign === "<>") return !isEqual;
  return (sign.includes("=") && isEqual) || (sign.startsWith("<") ? order < 0 : order > 0);
}

const emptyLike = (value: Value) => (typeof value === "string" ? "" : typeof value === "boolean" ? false : 0);

function reckon(sign: string, left: Value, right: Value): Value | undefined {
  const [one, other] = [numberOf(left), numberOf(right)];
  if (typeof one === "object" || typeof other === "object") return FAULT;
  if (one === undefined || other === undefined) return undefined;
  if (sign === "+" || sign === "-") {
    // In 0.3 - 0.1 - 0.2 the last step leaves about -2.8e-17, far below 0.2 * 2^-48, which is
    // about 7e-16.
    const sum = sign === "+" ? one + other : one - other;
    // of 0.3 - 0.1 - 0.2 nothing is left
    return Math.abs(sum) < Math.abs(one) * 2 ** -48 ? 0 : sum;
  }
  const result = sign === "*" ? one * other : sign === "/" ? one / other : one ** other;
  return Number.isFinite(result) ? result : FAULT;
}

/** Calls a function of the formula. Each argument may be unknown: two functions don't mind. */
function call(name: string, given: Operand[]): Operand {
  const [first] = given;
  if (name === "IFERROR") {
    if (given.length !== 2) return undefined;
    // An unknown first argument is passed on as unknown, since it might be a fault or not.
    return scalar(first) === FAULT ? given[1] : first;
  }
  if (name === "IF") {
    if (given.length < 2 || given.length > 3) return undefined;
    const condition = scalar(first);
    const truth = condition === undefined ? undefined : truthOf(condition);
    if (typeof truth !== "boolean") return found(truth);
    return truth ? given[1] : given.length === 3 ? given[2] : { value: false };
  }
  const rule = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
  if (!rule || given.includes(undefined)) return undefined;
  return found(rule(given.map((operand) => operand!.value)));
}

type Rule = (given: (Value | Value[])[]) => Value | undefined;

/**
 * Values written in the formula are converted, so TRUE counts as 1; in a list only numbers, dates
 * and faults are kept. A kept date makes the result unknown instead of being left out silently.
 */
const ofNumbers =
  (rule: (numbers: number[]) => Value): Rule =>
  (given) => {
    const numbers: (number | Fault | undefined)[] = given.flatMap((value) =>
      Array.isArray(value)
        ? value
            .filter((cell) => typeof cell === "number" || cell === FAULT || cell instanceof Date)
            .map(numberOf)
        : numberOf(value),
    );
    if (numbers.includes(FAULT)) return FAULT;
    return numbers.includes(undefined) ? undefined : rule(numbers as number[]);
  };

const add = (numbers: number[]) => numbers.reduce((sum, number) => sum + number, 0);

/** A function with exactly as many arguments as the rule has. */
const ofEach =
  (rule: (...numbers: number[]) => Value): Rule =>
  (given) => {
    // rule.length leaves out parameters with defaults and rest parameters, so a rule must have
    // neither.
    if (given.length !== rule.length) return undefined;
    const numbers = given.map((value) => {
      const one = scalar({ value });
      return one === undefined ? undefined : numberOf(one);
    });
    if (numbers.includes(FAULT)) return FAULT;
    return numbers.includes(undefined) ? undefined : rule(...(numbers as number[]));
  };

/**
 * Rounds the size and puts the sign back, so -2.5 becomes -3, where Math.round alone gives -2.
 * 1.005 * 100 is 100.49999999999999; meant makes it 100.5, which rounds to 101 and ends as 1.01.
 */
const rounded = (round: (number: number) => number) =>
  ofEach((number, digits) => {
    const scale = 10 ** Math.trunc(digits);
    return meant((Math.sign(number) * round(meant(Math.abs(number) * scale))) / scale);
  });

/**
 * In lists, texts and empty cells are passed over; if nothing at all is left to judge, the result
 * is FAULT.
 */
const ofTruths =
  (rule: (truths: boolean[]) => boolean): Rule =>
  (given) => {
    const truths = given.flatMap((value) =>
      Array.isArray(value)
        ? value.filter((cell) => cell !== null && typeof cell !== "string").map(truthOf)
        : truthOf(value),
    );
    if (truths.includes(undefined)) return undefined;
    return truths.includes(FAULT) || truths.length === 0 ? FAULT : rule(truths as boolean[]);
  };

/**
 * Keys are in capitals because call gets names that way. The floor in MOD gives the result the
 * divisor's sign: -7 - 3 * -3 = 2.
 */
const FUNCTIONS: Partial<Record<string, Rule>> = {
  SUM: ofNumbers(add),
  MIN: ofNumbers((numbers) => numbers.reduce((least, number) => Math.min(least, number), numbers[0] ?? 0)),
  MAX: ofNumbers((numbers) => numbers.reduce((most, number) => Math.max(most, number), numbers[0] ?? 0)),
  AVERAGE: ofNumbers((numbers) => (numbers.length > 0 ? add(numbers) / numbers.length : FAULT)),
  COUNT: (given) =>
    given.flatMap((value) =>
      Array.isArray(value)
        ? value.filter((cell) => typeof cell === "number" || cell instanceof Date)
        : typeof numberOf(value) === "number"
          ? [value]
          : [],
    ).length,
  COUNTA: (given) =>
    given.flatMap((value) => (Array.isArray(value) ? value.filter((cell) => cell !== null) : [value])).length,
  ABS: ofEach((number) => Math.abs(number)),
  INT: ofEach((number) => Math.floor(number)),
  MOD: ofEach((number, divisor) => (divisor === 0 ? FAULT : number - divisor * Math.floor(number / divisor))),
  // Goes through reckon, so that it treats faults and overflow as ^ does.
  POWER: (given) => {
    const [base, exponent] = given.map((value) => scalar({ value }));
    if (given.length !== 2 || base === undefined || exponent === undefined) return undefined;
    return reckon("^", base, exponent);
  },
  ROUND: rounded(Math.round),
  ROUNDUP: rounded(Math.ceil),
  ROUNDDOWN: rounded(Math.floor),
  AND: ofTruths((truths) => truths.every(Boolean)),
  OR: ofTruths((truths) => truths.some(Boolean)),
  NOT: (given) => {
    const value = given.length === 1 ? scalar({ value: given[0]! }) : undefined;
    const truth = value === undefined ? undefined : truthOf(value);
    return typeof truth === "boolean" ? !truth : truth;
  },
  CONCATENATE: (given) => joined(given.map((value) => scalar({ value }))),
};
