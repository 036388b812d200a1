import type { StoreApi } from "zustand";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { registerResetAction } from "#src/services/resets.ts";

/**
 * The store starts anew when the account ends. After a sign-in that ran out by itself its shells run on, and what the
 * store knew of them waits for their person.
 */
export function keepForOwner<State extends object>(
  name: string,
  store: StoreApi<State>,
  pick: (state: State) => Partial<State>,
): void {
  let here: string | null = null;
  let owner: string | null = null;
  const keyOf = (userId: string | null) => `${name}:${userId}`;

  registerResetAction(name, "reset", (reason) => {
    const known = JSON.stringify(pick(store.getState()));
    store.setState(store.getInitialState(), true);
    if (reason === "token_refresh_failed" && owner) localStorage.setItem(keyOf(owner), known);
  });
  const follow = () => {
    const userId = accounts().userId();
    if (userId === here) return;
    here = userId;
    owner = userId ?? owner;
    const known = userId && localStorage.getItem(keyOf(userId));
    if (!known) return;
    localStorage.removeItem(keyOf(userId));
    store.setState(JSON.parse(known) as Partial<State>);
  };
  onOrganizationChange(follow);
  follow();
}
