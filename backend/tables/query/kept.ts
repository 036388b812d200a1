/** The things used last, by their names, as long as they don't weigh more than `most` together. */
export function kept<Value>(most: number, weigh: (value: Value) => number) {
  const values = new Map<string, Value>();
  return {
    get(name: string, make: () => Value): Value {
      const value = values.get(name) ?? make();
      values.delete(name);
      values.set(name, value);
      let weight = [...values.values()].reduce((sum, one) => sum + weigh(one), 0);
      for (const [oldest, one] of values) {
        if (weight <= most || one === value) break;
        values.delete(oldest);
        weight -= weigh(one);
      }
      return value;
    },
  };
}
