import { useQuery } from "@tanstack/react-query";
import { useCallback, useState } from "react";
import { Spinner } from "#src/ui/progress.tsx";
import { toLocalFileUrl } from "../localFileUrl.ts";
import type { BinaryPreviewProps, FilePreviewProps } from "./registry.ts";

/** In the browser's own viewer, which starts only from an address of the window itself. */
export function BrowserPdf({ data, fileName, className }: BinaryPreviewProps) {
  const show = useCallback(
    (frame: HTMLIFrameElement | null) => {
      if (!frame) return undefined;
      const address = URL.createObjectURL(new Blob([data], { type: "application/pdf" }));
      // its list of pages would take half of the pane
      frame.src = `${address}#navpanes=0`;
      return () => URL.revokeObjectURL(address);
    },
    [data],
  );
  // oxlint-disable-next-line react/iframe-missing-sandbox -- the browser's PDF viewer doesn't start in a sandbox
  return <iframe ref={show} title={fileName} className={className} />;
}

export function LocalBrowserPdf({ filePath, ...rest }: FilePreviewProps) {
  const [openedAt] = useState(() => Date.now());
  const { data } = useQuery({
    queryKey: ["pdf", filePath, openedAt],
    queryFn: async () => (await fetch(toLocalFileUrl(filePath))).bytes(),
    throwOnError: true,
    gcTime: 0,
  });
  return data ? (
    <BrowserPdf data={data} {...rest} />
  ) : (
    <Spinner size={20} late className="m-auto text-muted" />
  );
}
