import { useQuery } from "@tanstack/react-query";
import { type AttachmentToRead, fetchAttachmentBuffer } from "./attachmentBuffer.ts";

/** How long a file's content is kept: whoever goes back and forth between files waits once. */
const KEPT_MS = 60_000;

/** What is in a file, for whoever draws it. Who leaves stops waiting. */
export function useAttachmentBuffer(
  { url, fileId, maxBytes }: Omit<AttachmentToRead, "signal">,
  { isWanted = true } = {},
) {
  return useQuery({
    queryKey: ["attachment-buffer", fileId ?? url, maxBytes],
    queryFn: ({ signal }) => fetchAttachmentBuffer({ url, fileId, maxBytes, signal }),
    enabled: isWanted,
    retry: false,
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: KEPT_MS,
    // bytes are compared by nobody
    structuralSharing: false,
  });
}
