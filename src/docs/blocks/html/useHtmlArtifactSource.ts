import { useQuery } from "@tanstack/react-query";
import { queryClient } from "#src/services/queryClient.ts";
import { loadHtmlArtifact } from "../../session/documentApi.ts";

interface HtmlArtifact {
  documentId: string;
  fileId: string;
  /** An address that takes the place of a file which can't be had. */
  src: string;
}

export interface HtmlArtifactSource {
  /** What the frame shows; nothing before it is there, and without any. */
  html: string;
  isLoading: boolean;
  hasFailed: boolean;
}

const artifactKey = (documentId: string, fileId: string) => ["html-artifact", documentId, fileId];

/** What was uploaded here is at hand already. */
export const knowHtmlArtifact = (documentId: string, fileId: string, html: string) =>
  void queryClient.setQueryData(artifactKey(documentId, fileId), html);

/** The page of an HTML block. */
export function useHtmlArtifactSource({ documentId, fileId, src }: HtmlArtifact): HtmlArtifactSource {
  const { data, isLoading, error } = useQuery({
    queryKey: artifactKey(documentId, fileId),
    queryFn: () => loadHtmlArtifact(documentId, fileId),
    enabled: fileId !== "",
    retry: false,
    staleTime: Infinity,
  });
  const stored = data ?? "";
  const isMissing = fileId === "" || error !== null;
  return {
    html: stored || (isMissing && src ? frameOf(src) : ""),
    isLoading,
    hasFailed: error !== null && !src,
  };
}

/** The address is loaded from within the frame that keeps foreign pages to themselves. */
function frameOf(src: string): string {
  const frame = document.createElement("iframe");
  frame.src = src;
  frame.style.cssText = "position:fixed;inset:0;width:100%;height:100%;border:0";
  return frame.outerHTML;
}
