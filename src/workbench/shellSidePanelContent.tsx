import { type ComponentType, lazy, Suspense } from "react";

type LoadRail = () => Promise<{ default: ComponentType<{ spaceId: string }> }>;

let loadRail: LoadRail | undefined;
let ChatRail: ComponentType<{ spaceId: string }> | undefined;

/** The chat room registers the rail that stands beside a space. */
export function registerChatRail(load: LoadRail): void {
  loadRail = load;
  ChatRail = lazy(load);
}

/** Loads the rail's code ahead of its use. */
export async function warmUpChatRail(): Promise<void> {
  await loadRail?.();
}

/** The side panel of a space. */
export function ShellSidePanelContent({ spaceId }: { spaceId: string }) {
  return ChatRail ? (
    <Suspense>
      <ChatRail spaceId={spaceId} />
    </Suspense>
  ) : null;
}
