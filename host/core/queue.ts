/** Tasks of one key run one after the other; a failing one does not stop the next. */
export function createQueues() {
  const tails = new Map<string, Promise<unknown>>();
  return async function enqueue<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const result = (tails.get(key) ?? Promise.resolve()).then(task);
    const tail = result.catch(() => undefined);
    tails.set(key, tail);
    try {
      return await result;
    } finally {
      if (tails.get(key) === tail) tails.delete(key);
    }
  };
}
