import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { Link } from "../link/link.ts";
import type { Transcripts } from "./contracts.ts";

interface Surroundings {
  link: Pick<Link, "on">;
  transcripts: Pick<Transcripts, "refresh">;
  log: Log;
}

/** Something was taken out of conversations that lie here as well, such as what their person has had forgotten. */
export function answerRefreshes({ link, transcripts, log }: Surroundings): void {
  link.on("chat.refresh", async ({ sessions }, userId) => {
    const refreshAll = async () => {
      for (const { organization_id: organizationId, session_id: sessionId, revision } of sessions)
        await transcripts.refresh({ userId, organizationId, sessionId }, revision);
    };
    // there may be hundreds, and nobody waits for them
    void refreshAll().catch((error: unknown) =>
      log.write("info", "transcripts", "conversations are read anew later", { reason: messageOf(error) }),
    );
    return null;
  });
}
