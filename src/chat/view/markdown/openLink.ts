import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";

/** Files and resources open beside the conversation, web pages in the person's own browser. */
export function openChatLink(address: string): void {
  const executionSpaceId = useSpaceStore.getState().selectedSpace?.id ?? null;
  void openResourceUrlInSpace(address, null, { executionSpaceId });
}
