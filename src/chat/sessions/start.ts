import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { useSessionReadStore } from "./useSessionReadStore.ts";

/** Once a window. Everybody who uses this installation comes back to the sessions they have read. */
export function start(): void {
  const { preserveForAccount, restoreForAccount } = useSessionReadStore.getState();
  let reader: string | null = null;
  const follow = () => {
    const userId = accounts().userId();
    if (userId === reader) return;
    if (reader) preserveForAccount(reader);
    if (userId) restoreForAccount(userId);
    reader = userId;
  };
  onOrganizationChange(follow);
  follow();
}
