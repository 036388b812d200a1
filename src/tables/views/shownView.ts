/**
 * What the agent hears of the view that an open table shows. The tables' own code, which knows it, loads with the first
 * tab of one, and registers here.
 */
let read: ((tableId: string) => Record<string, unknown>) | undefined;

export const tellShownView = (factsOf: typeof read): void => {
  read = factsOf;
};
export const shownViewOf = (tableId: string): Record<string, unknown> => read?.(tableId) ?? {};
