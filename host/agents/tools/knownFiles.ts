import { createHash } from "node:crypto";
import type { SessionRef } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";

/**
 * What each conversation's agent has last seen of a file. It changes a file only as it knows it, so that nothing gets
 * lost that the person or another agent wrote meanwhile.
 */
export function createKnownFiles() {
  const known = new Map<string, Map<string, string>>();
  const of = ({ sessionId }: SessionRef) => {
    const files = known.get(sessionId) ?? new Map<string, string>();
    known.set(sessionId, files);
    return files;
  };

  return {
    remember: (session: SessionRef, path: string, content: Uint8Array) =>
      void of(session).set(path, hashOf(content)),
    forget: (session: SessionRef, path: string) => void of(session).delete(path),
    forgetSession: ({ sessionId }: SessionRef) => void known.delete(sessionId),

    check(session: SessionRef, path: string, content: Uint8Array) {
      const seen = of(session).get(path);
      if (!seen) throw new ToolFailure("tool_stale_read", "Read the file before you change it.");
      if (seen !== hashOf(content))
        throw new ToolFailure(
          "tool_stale_read",
          "The file has changed since you read it. Read it again, then repeat the change.",
        );
    },
  };
}

export type KnownFiles = ReturnType<typeof createKnownFiles>;

const hashOf = (content: Uint8Array) => createHash("sha256").update(content).digest("base64");
