import type { ViewedFile } from "../viewedFile.ts";

export type XlsxViewerProps = ViewedFile & { className?: string };

export default function XlsxViewer({ className }: XlsxViewerProps) {
  return <div className={className} />;
}
