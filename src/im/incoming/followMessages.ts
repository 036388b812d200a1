import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { loadAgain } from "#src/services/loadAgain.ts";

/** A window that is busy for long connects all the same. */
const PATIENCE_MS = 3_000;

/**
 * Keeps the conversations current for whoever is signed in. Called once, when the window starts; what it takes loads
 * when the window stands.
 */
export function followMessages(): void {
  let connectedUser: string | null = null;
  const follow = async () => {
    const userId = accounts().userId();
    if (userId === connectedUser) return;
    connectedUser = userId;
    if (!userId) return;
    const { connectMessages } = await loadAgain(() => import("./connect.ts"));
    if (userId === connectedUser) await connectMessages();
  };
  onOrganizationChange(() => void follow());
  requestIdleCallback(() => void follow(), { timeout: PATIENCE_MS });
}
