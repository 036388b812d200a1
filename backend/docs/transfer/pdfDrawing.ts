/** What a page draws, step by step. */
export interface Drawing {
  fnArray: readonly number[];
  argsArray: readonly unknown[];
}

export type Matrix = readonly number[];
/** The numbers of drawing operations by their names, as the reader of PDF files has them. */
export type Operations = Readonly<Record<string, number>>;

interface Step {
  operation: number;
  values: unknown[] | null;
  /** The step's way from where it is drawn to its place on the page. */
  matrix: Matrix;
}

export function* stepsOf({ fnArray, argsArray }: Drawing, operations: Operations): Generator<Step> {
  const { save, restore, transform, paintFormXObjectBegin, paintFormXObjectEnd } = operations;
  const kept: Matrix[] = [];
  let matrix: Matrix = [1, 0, 0, 1, 0, 0];
  for (const [index, operation] of fnArray.entries()) {
    const values = argsArray[index] as unknown[] | null;
    if (operation === save || operation === paintFormXObjectBegin) kept.push(matrix);
    if (operation === restore || operation === paintFormXObjectEnd) matrix = kept.pop() ?? matrix;
    else if (operation === transform) matrix = multiply(matrix, values as number[]);
    else if (operation === paintFormXObjectBegin && values?.[0])
      matrix = multiply(matrix, values[0] as number[]);
    else yield { operation, values, matrix };
  }
}

const multiply = ([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix => [
  a! * g! + c! * h!,
  b! * g! + d! * h!,
  a! * i! + c! * j!,
  b! * i! + d! * j!,
  a! * k! + c! * l! + e!,
  b! * k! + d! * l! + f!,
];
