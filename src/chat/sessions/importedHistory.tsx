import { Suspense } from "react";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { late } from "#src/ui/late.ts";

const ImportedMessages = late(() => import("./imports/importedMessages.tsx"));

/** Above a conversation that goes on from one with another program: what was said there. */
export function ImportedHistory({ sessionId }: { sessionId: string }) {
  const origin = useChatStore((state) => state.getSessionById(sessionId)?.imported_from);
  if (!origin) return null;
  return (
    <Suspense>
      <ImportedMessages sessionId={sessionId} origin={origin} />
    </Suspense>
  );
}
