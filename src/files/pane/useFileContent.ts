import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { followVersion } from "../followVersion.ts";
import { type FileSource, readFile } from "./readFile.ts";

/** Earlier versions of a file serve nobody. */
const KEPT_MS = 10_000;

/** The file as it is now, whoever writes to it while it is in sight. */
export function useFileContent(source: FileSource, name: string) {
  const isLocal = "path" in source;
  const { version, isSilent } = useVersion(isLocal ? source.path : undefined);
  const { data, error, refetch } = useQuery({
    queryKey: ["file", source, version],
    queryFn: () => readFile(source, name, version),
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
  useEffect(
    () => (path ? followVersion(path, { onVersion: setVersion, onSilence: setSilent }) : undefined),
    [path],
  );
  return { version, isSilent };
}
