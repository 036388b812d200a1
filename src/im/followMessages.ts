import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";

/** Keeps the conversations current for whoever is signed in. What that takes loads with the first of them. */
export function followMessages(): Unsubscribe {
  let connectedUser: string | null = null;
  const follow = async () => {
    const userId = accounts().userId();
    if (userId === connectedUser) return;
    connectedUser = userId;
    if (!userId) return;
    const { connectMessages } = await import("./incoming/connect.ts");
    if (userId === connectedUser) await connectMessages();
  };
  void follow();
  return onOrganizationChange(() => void follow());
}
