import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { type FileSource, readFile } from "./readFile.ts";

/** An agent's change is on the screen before one looks there; asking costs next to nothing. */
const LOOK_AGAIN_MS = 1_000;
/** Whoever waits so long for a drive wants to know what for. */
const SILENT_MS = 5_000;
/** Earlier versions of a file serve nobody. */
const KEPT_MS = 10_000;

const log = createLogger("Files");

/** The file as it is now, whoever writes to it while it is in sight. */
export function useFileContent(source: FileSource, name: string) {
  const isLocal = "path" in source;
  const { version, isSilent } = useVersion(isLocal ? source.path : undefined);
  const { data, error, refetch } = useQuery({
    queryKey: ["file", source, version],
    queryFn: () => readFile(source, name),
    enabled: !isLocal || version !== undefined,
    placeholderData: keepPreviousData,
    // the next version is another question
    retry: false,
    staleTime: 0,
    gcTime: KEPT_MS,
  });
  // what can't be read any more isn't what it was
  return { content: error ? undefined : data, error, isSilent, readAgain: () => void refetch() };
}

/** Changes when the file was written to; null while it isn't there, undefined until somebody has looked. */
type Version = number | null | undefined;

/** `isSilent`: the drive on which the file lies doesn't answer. */
function useVersion(path: string | undefined): { version: Version; isSilent: boolean } {
  const [version, setVersion] = useState<Version>();
  const [isSilent, setSilent] = useState(false);
  useEffect(() => {
    if (!path) return undefined;
    let askedAt = 0;
    let isOver = false;
    const look = async () => {
      // each question to a drive that doesn't answer keeps one of the host's few threads
      if (askedAt) return setSilent(Date.now() - askedAt > SILENT_MS);
      if (document.hidden) return;
      askedAt = Date.now();
      try {
        const found = await norvane()?.fileSystem?.pathExists?.(path);
        if (!isOver) setVersion(found?.modifiedAt ?? null);
      } catch (error) {
        log.debug("a file can't be looked at:", error);
      }
      askedAt = 0;
      if (!isOver) setSilent(false);
    };
    void look();
    const timer = setInterval(() => void look(), LOOK_AGAIN_MS);
    return () => {
      isOver = true;
      clearInterval(timer);
    };
  }, [path]);
  return { version, isSilent };
}
