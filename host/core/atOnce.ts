/** Works through all items, so many beside each other. After a failure nothing more begins, and what has begun is awaited. */
export async function atOnce<Item>(
  limit: number,
  items: readonly Item[],
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  const rest = items.values();
  const failures = new Array<unknown>();
  await Promise.all(
    Array.from({ length: Math.min(limit, items.length) }, async () => {
      for (const item of rest) {
        if (failures.length > 0) return;
        await work(item).catch((error) => failures.push(error));
      }
    }),
  );
  if (failures.length > 0) throw failures[0];
}
