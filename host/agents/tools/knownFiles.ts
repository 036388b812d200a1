import { createHash } from "node:crypto";
import type { RunRef } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";

type Reader = Pick<RunRef, "session" | "child">;

/**
 * What each conversation's agent, and each subagent, has last seen of a file. It changes a file only as it knows it, so
 * that nothing gets lost that the person or another agent wrote meanwhile.
 */
export function createKnownFiles() {
  const known = new Map<string, Map<string, string>>();
  const nameOf = ({ session, child }: Reader) => child?.id ?? session.sessionId;
  const of = (reader: Reader) => {
    const files = known.get(nameOf(reader)) ?? new Map<string, string>();
    known.set(nameOf(reader), files);
    return files;
  };

  return {
    remember: (reader: Reader, path: string, content: Uint8Array) =>
      void of(reader).set(path, hashOf(content)),
    forget: (reader: Reader, path: string) => void of(reader).delete(path),
    forgetAll: (reader: Reader) => void known.delete(nameOf(reader)),

    knows: (reader: Reader, path: string, content: Uint8Array): boolean =>
      of(reader).get(path) === hashOf(content),

    check(reader: Reader, path: string, content: Uint8Array) {
      const seen = of(reader).get(path);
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

export const hashOf = (content: Uint8Array) => createHash("sha256").update(content).digest("base64");
