import type { ViewedFile } from "../viewedFile.ts";

export type DocxViewerProps = ViewedFile & { fileName?: string; className?: string };

export default function DocxViewer({ className }: DocxViewerProps) {
  return <div className={className} />;
}
