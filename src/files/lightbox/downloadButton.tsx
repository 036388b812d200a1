/*
 * Gives the download button its action by kind: a widget is turned into a PNG by code loaded at
 * the first press, and all else is saved from its address under its name.
 */
import type { ReactNode } from "react";
import { DownloadButton } from "../downloadButton.tsx";
import { downloadUrlWithToasts } from "../downloadFile.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";

/** Saves what shows; a widget as a picture. */
export function LightboxDownloadButton({ item, children }: { item: LightboxResource; children?: ReactNode }) {
  const download = async () => {
    if (item.kind !== "widget") return downloadUrlWithToasts(item, item.name);
    const { downloadWidgetAsPng } = await import("../downloadWidgetAsPng.ts");
    return downloadWidgetAsPng(item);
  };
  return <DownloadButton download={download}>{children}</DownloadButton>;
}
