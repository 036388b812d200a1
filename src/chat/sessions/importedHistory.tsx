import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const ImportedMessages = late(() => import("./imports/importedMessages.tsx"));

/** Above a conversation that goes on from one with another program: what was said there. */
export function ImportedHistory({ sessionId }: { sessionId: string }) {
  const origin = useChatStore((state) => state.getSessionById(sessionId)?.imported_from);
  if (!origin) return null;
  return (
    <LateParts>
      <ImportedMessages sessionId={sessionId} origin={origin} />
    </LateParts>
  );
}
