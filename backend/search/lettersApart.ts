/** How many letters are others, missing, too many, or have changed places with the next one. */
export function lettersApart(one: string, other: string): number {
  let beforeLast: number[] = [];
  let last = Array.from({ length: other.length + 1 }, (_, column) => column);
  for (let row = 1; row <= one.length; row++) {
    const next = [row];
    for (let column = 1; column <= other.length; column++) {
      const isOther = one[row - 1] !== other[column - 1];
      const steps = [last[column]! + 1, next[column - 1]! + 1, last[column - 1]! + Number(isOther)];
      const isSwapped = one[row - 1] === other[column - 2] && one[row - 2] === other[column - 1];
      if (isSwapped && row > 1 && column > 1) steps.push(beforeLast[column - 2]! + 1);
      next.push(Math.min(...steps));
    }
    [beforeLast, last] = [last, next];
  }
  return last[other.length]!;
}
