/**
 * Number fields take a small calculation: "2*(3+4)", "50%", or a change such as "+5" to the current value.
 * The text is parsed as arithmetic and never run as code.
 */
export function evaluateExpression(text: string, current?: number): number | undefined {
  const input = text.trim();
  if (!input) return undefined;
  if (input.endsWith("%") && !/[-+*/]/.test(input.slice(0, -1))) return leadingNumber(input.slice(0, -1));

  if (current !== undefined && /^[-+*/]/.test(input)) {
    const amount = leadingNumber(input.slice(1));
    if (amount !== undefined) return changeBy(current, input[0]!, amount);
  }
  return calculate(input) ?? leadingNumber(input);
}

function changeBy(current: number, operator: string, amount: number): number | undefined {
  if (operator === "+") return current + amount;
  if (operator === "-") return current - amount;
  if (operator === "*") return current * amount;
  return amount === 0 ? undefined : current / amount;
}

/** What a text begins with, read as a number: 12 for "12 pages". */
function leadingNumber(text: string): number | undefined {
  const number = Number.parseFloat(text);
  return Number.isNaN(number) ? undefined : number;
}

/** The value of an arithmetic expression; nothing for any other text and for results without bounds. */
function calculate(text: string): number | undefined {
  try {
    const parser = new Parser(tokenize(text));
    const value = parser.sum();
    return parser.isDone && Number.isFinite(value) ? value : undefined;
  } catch {
    return undefined; // not an expression, or one nested too deeply
  }
}

/** Signs written together ("--", "++") are one token that no rule takes: "5--2" is a slip, not 7. */
const TOKEN = /\s*(\*\*|\+\+|--|[-+*/%()]|(?:0|[1-9]\d*)(?:\.\d*)?(?![\d.])|\.\d+(?![\d.]))/y;

function tokenize(text: string): string[] {
  const tokens: string[] = [];
  const source = text.trimEnd();
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < source.length) {
    const token = TOKEN.exec(source)?.[1];
    if (!token) return refuse();
    tokens.push(token);
  }
  return tokens;
}

function refuse(): never {
  throw new SyntaxError("not an expression");
}

/** Reads an expression: one method a grammar rule, the loosest binding first. */
class Parser {
  private at = 0;
  private readonly tokens: string[];

  constructor(tokens: string[]) {
    this.tokens = tokens;
  }

  get isDone(): boolean {
    return this.at === this.tokens.length;
  }

  sum(): number {
    let value = this.product();
    for (let sign = this.take("+", "-"); sign; sign = this.take("+", "-"))
      value = sign === "+" ? value + this.product() : value - this.product();
    return value;
  }

  private product(): number {
    let value = this.power();
    for (let operator = this.take("*", "/", "%"); operator; operator = this.take("*", "/", "%")) {
      const right = this.power();
      value = operator === "*" ? value * right : operator === "/" ? value / right : value % right;
    }
    return value;
  }

  private power(): number {
    const sign = this.take("+", "-");
    if (sign) {
      const value = this.signed();
      // "-2**2" could mean 4 or -4: refused, parentheses tell
      if (this.tokens[this.at] === "**") refuse();
      return sign === "-" ? -value : value;
    }
    const base = this.factor();
    return this.take("**") ? base ** this.power() : base;
  }

  private signed(): number {
    const sign = this.take("+", "-");
    if (!sign) return this.factor();
    return sign === "-" ? -this.signed() : this.signed();
  }

  private factor(): number {
    if (this.take("(")) {
      const value = this.sum();
      return this.take(")") ? value : refuse();
    }
    const token = this.tokens[this.at++] ?? "";
    return /^[\d.]/.test(token) ? Number(token) : refuse();
  }

  private take(...wanted: string[]): string | undefined {
    const token = this.tokens[this.at];
    if (token === undefined || !wanted.includes(token)) return undefined;
    this.at++;
    return token;
  }
}
