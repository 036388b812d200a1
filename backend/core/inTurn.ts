const underWay = new Map<string, Promise<unknown>>();

/** Work of the same key runs one after the other, in the order given; one that fails doesn't stop the next. */
export function inTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
  const before = underWay.get(key) ?? Promise.resolve();
  const result = before.then(work, work);
  const end = result
    .catch(() => undefined)
    .then(() => {
      if (underWay.get(key) === end) underWay.delete(key);
    });
  underWay.set(key, end);
  return result;
}
