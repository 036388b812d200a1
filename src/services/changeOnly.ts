/** The patch for a store, or its own state when nothing in it is new: then no subscriber is told. */
export function changeOnly<State extends object>(state: State, patch: Partial<State>): Partial<State> {
  const names = Object.keys(patch) as (keyof State)[];
  return names.every((name) => Object.is(patch[name], state[name])) ? state : patch;
}
