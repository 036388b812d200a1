/** Where the rows of a long list lie, in pixels from its top: measured where they were drawn, else estimated. */
export interface RowSpans {
  /** Where the rows start, with one more than there are: the last is the whole height. */
  starts: Float64Array;
  /** The row that holds this height; the nearest one beyond the edges. */
  at(pixels: number): number;
}

export function spansOf(count: number, sizeOf: (index: number) => number): RowSpans {
  const starts = new Float64Array(count + 1);
  for (let index = 0; index < count; index++) starts[index + 1] = starts[index]! + sizeOf(index);
  return {
    starts,
    at(pixels) {
      let [low, high] = [0, Math.max(0, count - 1)];
      while (low < high) {
        const middle = (low + high + 1) >> 1;
        if (starts[middle]! <= pixels) low = middle;
        else high = middle - 1;
      }
      return low;
    },
  };
}
