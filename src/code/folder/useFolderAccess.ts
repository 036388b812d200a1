import { useEffect, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import { allowFolder } from "#src/spaces/allowFolder.ts";
import { useFolderHealth } from "#src/spaces/workingDirHealth.ts";

const log = createLogger("KivFolder");

export type FolderAccess = {
  /** Looks again whether the folder can be read, or asks again. */
  retry: () => void;
} & (
  | { state: "checking" | "ready" | "missing" }
  /** The person hasn't allowed the folder. */
  | { state: "refused"; error: Error }
);

/**
 * Whether a pane may read a folder. The person is asked about one that they haven't opened to Norvane, as a stored tab
 * or an agent can name any.
 */
export function useFolderAccess(rootPath: string, spaceId: string | null): FolderAccess {
  const { status, retry } = useFolderHealth(rootPath);
  const [refusal, setRefusal] = useState<{ rootPath: string; error: Error }>();
  const isRefused = refusal?.rootPath === rootPath;
  const isQuestion = status === "closed" && !isRefused;
  useEffect(() => {
    if (!isQuestion) return undefined;
    let isOver = false;
    askFor(rootPath, spaceId)
      .then(retry)
      .catch((error: Error) => {
        log.error("failed to authorize local directory before mounting file access", spaceId, error.name);
        if (!isOver) setRefusal({ rootPath, error });
      });
    return () => {
      isOver = true;
    };
  }, [isQuestion, rootPath, spaceId, retry]);

  if (status === "ok") return { state: "ready", retry };
  if (status === "missing") return { state: "missing", retry };
  if (status === "closed" && isRefused)
    return { state: "refused", error: refusal.error, retry: () => setRefusal(undefined) };
  return { state: "checking", retry };
}

/** Questions about folders that wait for an answer: two panes of one folder ask once. */
const questions = new Map<string, Promise<void>>();

function askFor(path: string, spaceId: string | null): Promise<void> {
  const key = `${spaceId}\0${path}`;
  const question = questions.get(key) ?? allowFolder({ spaceId: spaceId ?? "", path });
  questions.set(key, question);
  return question.finally(() => questions.delete(key));
}
