export type PdfViewerProps = {
  filename?: string;
  /** False where something around it offers that. */
  showDownload?: boolean;
  className?: string;
} & (
  | { data: Uint8Array; fileUrl?: undefined }
  /** Which pages may load, as `toLocalFileUrl` gives it. */
  | { fileUrl: string; data?: undefined }
);

export default function PdfViewer({ className }: PdfViewerProps) {
  return <div className={className} />;
}
