import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const ImportedMessages = late(() => import("./imports/importedMessages.tsx"));

/** Shows what was said in another program, above a conversation that goes on from there. */
export function ImportedHistory({ sessionId }: { sessionId: string }) {
  const origin = useChatStore((state) => state.getSessionById(sessionId)?.imported_from);
  if (!origin) return null;
  return (
    <LateParts>
      <ImportedMessages sessionId={sessionId} origin={origin} />
    </LateParts>
  );
}
