import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";

/**
 * Keeps the conversations current for whoever is signed in; what that takes loads with the first of them. Once a
 * window.
 */
export function followMessages(): void {
  let connectedUser: string | null = null;
  const follow = async () => {
    const userId = accounts().userId();
    if (userId === connectedUser) return;
    connectedUser = userId;
    if (!userId) return;
    const { connectMessages } = await import("./incoming/connect.ts");
    if (userId === connectedUser) await connectMessages();
  };
  onOrganizationChange(() => void follow());
  void follow();
}
