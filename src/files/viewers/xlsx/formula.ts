/*
 * Works out a formula in two steps: its text is cut into tokens, then one recursive descent reads
 * them and reckons at once, without a tree in between. Two kinds of failure are kept apart. A
 * value that can't be found is undefined and is handed upwards while the reading goes on, so that
 * IF and IFERROR may still answer. A misspelt formula throws and ends the whole, which
 * evaluateFormula turns into undefined as well. Cells are reached through the caller's reader
 * alone, and limits on characters, tokens and the cells of a range bound the work.
 */
import { columnName } from "../delimitedText.ts";

export type Value = number | string | boolean | Date | null;
/** Nothing where no value could be found. */
export type Evaluated<Found = Value> = { value: Found } | undefined;
/**
 * Gets references in capitals and without dollar signs, A3 for $a$3. It answers undefined where a
 * cell's value isn't known; an empty cell has the value null, which is no failure.
 */
export type CellReader = (reference: string) => Evaluated;

/**
 * A range gives a list of values, anything else a single one.
 */
type Operand = Evaluated<Value | Value[]>;

const MAX_FORMULA_LENGTH = 4_096;
const MAX_FORMULA_TOKENS = 512;
const MAX_RANGE_CELLS = 10_000;

/** Works out a formula with the functions that most sheets use; of cells of the same sheet only. */
export function evaluateFormula(formula: string, readCell: CellReader): Evaluated {
  const text = formula.replace(/^=/, "");
  const tokens = text.length <= MAX_FORMULA_LENGTH ? tokenizeFormula(text) : undefined;
  if (!tokens) return undefined;
  try {
    const result = new Evaluation(tokens, readCell).run();
    // A range can be an argument but not the result: "=A1:A3" has no single value.
    return result && !Array.isArray(result.value) ? { value: result.value } : undefined;
  } catch (error) {
    // Errors that the cell reader throws are not about spelling and go on to the caller.
    if (error instanceof Misspelt) return undefined;
    throw error;
  }
}

interface Token {
  kind: "text" | "number" | "cell" | "name" | "sign" | "end";
  text: string;
}

/**
 * The names of the groups are the kinds of tokens. Order matters: a cell is tried before a name,
 * and "<=" before "<", which would otherwise leave the "=" behind.
 */
const TOKEN =
  /\s*(?:"(?<text>(?:[^"]|"")*)"|(?<number>(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?)|(?<cell>\$?[A-Za-z]{1,3}\$?\d+)|(?<name>[A-Za-z_][\w.]*)|(?<sign><=|>=|<>|[-+*/^&=<>(),;:]))/y;

/** Nothing for signs that no formula here has. "LOG10" is a cell, too. */
function tokenizeFormula(formula: string): Token[] | undefined {
  // The pattern takes blanks only in front of a token, so blanks at the end would match nothing
  // and fail the formula.
  const text = formula.trimEnd();
  const tokens: Token[] = [];
  // The pattern is shared and keeps its position between calls; without this, a formula would
  // begin where the last one ended.
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < text.length) {
    const groups = tokens.length < MAX_FORMULA_TOKENS ? TOKEN.exec(text)?.groups : undefined;
    // One group is defined in each match. The test is for undefined because the text "" is a token
    // too, though an empty one.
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

/** No formula, whatever the cells hold. */
class Misspelt extends Error {}

/** Reads and reckons in one go, from what binds least to what binds most. */
class Evaluation {
  readonly #tokens: Token[];
  readonly #readCell: CellReader;
  #at = 0;

  constructor(tokens: Token[], readCell: CellReader) {
    this.#tokens = tokens;
    this.#readCell = readCell;
  }

  run(): Operand {
    const result = this.#comparison();
    if (this.#next.kind !== "end") throw new Misspelt();
    return result;
  }

  /**
   * There is a token at every step, as the list closes with "end" and #primary throws once it has
   * moved past that.
   */
  get #next(): Token {
    return this.#tokens[this.#at]!;
  }

  /**
   * Moves on only if it finds one of the signs. The kind is checked too, since a quoted "+" has
   * the same text as the sign.
   */
  #takeSign(signs: readonly string[]): string | undefined {
    const { kind, text } = this.#next;
    if (kind !== "sign" || !signs.includes(text)) return undefined;
    this.#at++;
    return text;
  }

  #comparison(): Operand {
    return this.#chain(["=", "<>", "<=", ">=", "<", ">"], () => this.#concatenation(), compare);
  }

  #concatenation(): Operand {
    return this.#chain(
      ["&"],
      () => this.#sum(),
      (_, left, right) => {
        const [before, after] = [scalar(left), scalar(right)];
        return before === null || after === null ? undefined : { value: `${textOf(before)}${textOf(after)}` };
      },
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
   * Reckons from left to right, powers too: 2^3^2 is 8^2, so 64. The right side is read even if
   * the left one failed, or its tokens would be left over and the formula would count as misspelt.
   */
  #chain(
    signs: readonly string[],
    operand: () => Operand,
    combine: (sign: string, left: Value | Value[], right: Value | Value[]) => Evaluated,
  ): Operand {
    let left = operand();
    for (let sign = this.#takeSign(signs); sign; sign = this.#takeSign(signs)) {
      const right = operand();
      left = left && right && combine(sign, left.value, right.value);
    }
    return left;
  }

  /**
   * Stands below #power, so a sign binds more tightly than "^": -2^2 is (-2)^2, which is 4.
   * Calling itself allows several signs in a row.
   */
  #signed(): Operand {
    const sign = this.#takeSign(["+", "-"]);
    if (!sign) return this.#primary();
    const operand = this.#signed();
    const number = operand && numberOf(scalar(operand.value));
    return number === undefined ? undefined : { value: sign === "-" ? -number : number };
  }

  #primary(): Operand {
    const { kind, text } = this.#next;
    this.#at++;
    if (kind === "number") return { value: Number(text) };
    if (kind === "text") return { value: text };
    if (kind === "cell") return this.#takeSign([":"]) ? this.#range(text) : this.#readCell(text);
    if (kind === "sign" && text === "(") {
      const inner = this.#comparison();
      this.#expect(")");
      return inner;
    }
    if (kind !== "name") throw new Misspelt();
    // All arguments are worked out before the function is known to need them, also the branch that
    // IF doesn't take.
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

  #range(from: string): Operand {
    const { kind, text: to } = this.#next;
    if (kind !== "cell") throw new Misspelt();
    this.#at++;
    const references = cellsBetween(from, to);
    // Both corners have been read by now, so the formula goes on behind a range that is too large:
    // A1:ZZ1000 would be 702 columns by 1000 rows.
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

/** Row by row; nothing for more than anybody should read. */
function cellsBetween(from: string, to: string): string[] | undefined {
  const [one, other] = [placeOf(from), placeOf(to)];
  // The corners may come in either order: A3:A1 is the same as A1:A3.
  const [top, bottom] = [Math.min(one.row, other.row), Math.max(one.row, other.row)];
  const [left, right] = [Math.min(one.column, other.column), Math.max(one.column, other.column)];
  const width = right - left + 1;
  const count = (bottom - top + 1) * width;
  if (count > MAX_RANGE_CELLS) return undefined;
  // In A1:B2 the width is 2, so places 0 to 3 become A1, B1, A2 and B2.
  return Array.from({ length: count }, (_, at) => {
    return `${columnName(left + (at % width))}${top + Math.floor(at / width)}`;
  });
}

/** Columns from 0, rows as they are called. */
export function placeOf(reference: string): { column: number; row: number } {
  // Expects capitals without dollar signs, as the tokens have them. For AB12 the letters give 1,
  // then 1 * 26 + 2 = 28, less one is column 27; the row is 12.
  const letters = /^[A-Z]*/.exec(reference)![0];
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
  return { column, row: Number(reference.slice(letters.length)) };
}

const scalar = (value: Value | Value[]): Value => (Array.isArray(value) ? null : value);

const textOf = (value: Value): string => (value === null ? "" : String(value));

/**
 * Empty counts as 0 and true as 1. Other texts have no number, not even "5", and neither do dates.
 */
function numberOf(value: Value): number | undefined {
  if (value === null || value === "") return 0;
  if (typeof value === "boolean") return Number(value);
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

function truthOf(value: Value): boolean | undefined {
  const number = numberOf(value);
  return number === undefined ? undefined : number !== 0;
}

function compare(sign: string, left: Value | Value[], right: Value | Value[]): Evaluated {
  const [one, other] = [left, right].map((side) => {
    const value = scalar(side);
    // Two dates of the same moment are different objects, and "=" would never find them equal.
    return value instanceof Date ? value.getTime() : value;
  }) as [number | string | boolean | null, number | string | boolean | null];
  if (one === null || other === null) return undefined;
  // Strict, unlike the order below: 1="1" is false, while 1<"2" is true.
  if (sign === "=") return { value: one === other };
  if (sign === "<>") return { value: one !== other };
  // a text beside a number is read as one
  if (sign === "<") return { value: one < other };
  if (sign === ">") return { value: one > other };
  return { value: sign === "<=" ? one <= other : one >= other };
}

function reckon(sign: string, left: Value | Value[], right: Value | Value[]): Evaluated {
  const [one, other] = [numberOf(scalar(left)), numberOf(scalar(right))];
  if (one === undefined || other === undefined || (sign === "/" && other === 0)) return undefined;
  if (sign === "+") return { value: one + other };
  if (sign === "-") return { value: one - other };
  if (sign === "*") return { value: one * other };
  return { value: sign === "/" ? one / other : one ** other };
}

/** Each argument may have failed: two functions don't mind. */
function call(name: string, given: Operand[]): Operand {
  // An empty cell as the first argument is no failure: its operand is there and holds null.
  if (name === "IFERROR") return given.length === 2 ? (given[0] ?? given[1]) : undefined;
  if (name === "IF") {
    // Without a third argument the answer is false when the condition fails. Only the chosen
    // branch is handed on, so 1/0 in the other one does no harm.
    const [condition, whenTrue, whenFalse] = given.length === 2 ? [...given, { value: false }] : given;
    const truth = condition && truthOf(scalar(condition.value));
    if (truth === undefined || given.length < 2 || given.length > 3) return undefined;
    return truth ? whenTrue : whenFalse;
  }
  const rule = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
  if (!rule || given.includes(undefined)) return undefined;
  const values = given.flatMap((operand) => operand!.value);
  // Values without a number drop out here, so this list may be shorter than the values; rules that
  // must see every value take the second list.
  const numbers = values.flatMap((value) => numberOf(value) ?? []);
  const value = rule(numbers, values);
  return value === undefined ? undefined : { value };
}

type Rule = (numbers: number[], values: Value[]) => Value | undefined;

const add = (numbers: number[]) => numbers.reduce((sum, number) => sum + number, 0);
const ofOne =
  (rule: (number: number) => number): Rule =>
  (numbers) =>
    numbers.length === 1 ? rule(numbers[0]!) : undefined;
const ofTwo =
  (rule: (one: number, other: number) => number | undefined): Rule =>
  (numbers) =>
    numbers.length === 2 ? rule(numbers[0]!, numbers[1]!) : undefined;
/**
 * Rounds the size and puts the sign back, so halves go away from zero: -2.5 becomes -3, where
 * Math.round alone gives -2. The slack is for ROUND: 1.005 * 100 comes out just below 100.5 and
 * would otherwise give 1 instead of 1.01.
 */
const rounded = (round: (number: number) => number, slack = 0) =>
  ofTwo((number, digits) => {
    const scale = 10 ** digits;
    return (Math.sign(number) * round((Math.abs(number) + slack) * scale)) / scale;
  });

const FUNCTIONS: Partial<Record<string, Rule>> = {
  SUM: add,
  // Starts from the first number, as a start at 0 would win over 3 and 5.
  MIN: (numbers) => numbers.reduce((least, number) => Math.min(least, number), numbers[0] ?? 0),
  MAX: (numbers) => numbers.reduce((most, number) => Math.max(most, number), numbers[0] ?? 0),
  AVERAGE: (numbers) => (numbers.length > 0 ? add(numbers) / numbers.length : undefined),
  // Looks at the values because in the numbers true and an empty cell have already become 1 and 0.
  COUNT: (_, values) => values.filter((value) => Number.isFinite(value)).length,
  COUNTA: (_, values) => values.filter((value) => value !== null && value !== "").length,
  ABS: ofOne(Math.abs),
  INT: ofOne(Math.floor),
  MOD: ofTwo((number, divisor) => (divisor === 0 ? undefined : number % divisor)),
  POWER: ofTwo((base, exponent) => base ** exponent),
  ROUND: rounded(Math.round, Number.EPSILON),
  ROUNDUP: rounded(Math.ceil),
  ROUNDDOWN: rounded(Math.floor),
  AND: (_, values) => values.every((value) => truthOf(value) === true),
  OR: (_, values) => values.some((value) => truthOf(value) === true),
  // Takes the value itself, so a text leaves NOT without a result.
  NOT: (_, values) => {
    const truth = values.length === 1 ? truthOf(values[0]!) : undefined;
    return truth === undefined ? undefined : !truth;
  },
  // An empty cell adds nothing here, whereas "&" fails on one.
  CONCATENATE: (_, values) => values.map(textOf).join(""),
};
