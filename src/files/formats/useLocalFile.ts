import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { norvane } from "#src/bridge/host.ts";
import { followVersion } from "../followVersion.ts";
import { isBinary } from "../pane/fileKind.ts";
import { MAX_TEXT_BYTES, type ReadText } from "./readText.ts";

export type LocalFile =
  | ({ kind: "text" } & ReadText)
  /** The file is drawn by a viewer, from where it lies. */
  | { kind: "viewed" }
  | { kind: "binary" }
  /** "closed": the person has opened no folder around it to Norvane. */
  | { kind: "missing" | "closed" };

/** How long a file's content is kept that nobody looks at: earlier versions serve nobody. */
const KEPT_MS = 10_000;

/** A file of this computer as it is now, whoever writes to it while it is in sight. */
export function useLocalFile(path: string, { isText = true } = {}) {
  const { version, isSilent } = useVersion(path);
  const { data, error, refetch } = useQuery({
    queryKey: ["file", path, isText, version],
    queryFn: () => readLocalFile(path, isText),
    enabled: version !== undefined,
    placeholderData: (before, query) => (query?.queryKey[1] === path ? before : undefined),
    // the next version is another question
    retry: false,
    staleTime: 0,
    gcTime: KEPT_MS,
  });
  // what can't be read any more isn't what it was
  return { file: error ? undefined : data, version, error, isSilent, readAgain: () => void refetch() };
}

async function readLocalFile(path: string, isText: boolean): Promise<LocalFile> {
  const read = norvane()?.fileSystem?.readFilePreview;
  if (!read) throw new Error("This window can't read files.");
  const {
    success,
    code,
    error,
    content = "",
    truncated,
  } = await read(path, {
    maxBytes: isText ? MAX_TEXT_BYTES : 0,
  });
  if (code === "EACCES") return { kind: "closed" };
  if (code === "ENOENT" || code === "ENOTDIR" || code === "EISDIR") return { kind: "missing" };
  if (!success) throw new Error(error);
  if (!isText) return { kind: "viewed" };
  return isBinary(content) ? { kind: "binary" } : { kind: "text", text: content, isCut: truncated === true };
}

/** Changes when the file was written to; null while it isn't there, undefined until somebody has looked. */
type Version = number | null | undefined;

/** `isSilent`: the drive on which the file lies doesn't answer. */
function useVersion(path: string): { version: Version; isSilent: boolean } {
  const [version, setVersion] = useState<Version>();
  const [isSilent, setSilent] = useState(false);
  useEffect(() => followVersion(path, { onVersion: setVersion, onSilence: setSilent }), [path]);
  return { version, isSilent };
}
