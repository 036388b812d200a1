import { Text } from "@codemirror/state";
import { useQuery } from "@tanstack/react-query";
import { norvane } from "#src/bridge/host.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { AT_HEAD, findFormerPath } from "../git/gitStatus.ts";
import { normalizeLineEndings } from "./lineEnds.ts";

/** The file's text at the last commit; nothing where there is none. `version`: another one after each change on the disk. */
export function useBaseline(path: string, version: string | null | undefined): Text | undefined {
  const { data } = useQuery({
    queryKey: [AT_HEAD, path],
    queryFn: () => readHead(path),
    // a commit changes no file, and nobody may show the repository around this one
    refetchOnWindowFocus: "always",
    enabled: Boolean(version),
    retry: false,
    staleTime: LOOK_AGAIN_MS,
    refetchInterval: LOOK_AGAIN_MS,
  });
  return data ?? undefined;
}

const LOOK_AGAIN_MS = 30_000;

async function readHead(path: string): Promise<Text | null> {
  // a renamed file is compared with what it was
  const former = findFormerPath(path);
  const folder = path.slice(0, path.lastIndexOf("/")) || "/";
  const found = await norvane()
    ?.git?.getFileAtHead?.(former?.rootPath ?? folder, former?.path ?? fileNameOf(path))
    // not every host knows git
    .catch(() => undefined);
  // a file that isn't in git yet is new as a whole, which its name in the tree says
  if (!found?.success || found.isMissing || found.isBinary) return null;
  return Text.of(normalizeLineEndings(found.content).split("\n"));
}
