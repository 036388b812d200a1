import type { ViewedFile } from "../viewedFile.ts";

export type PptxFilePreviewProps = ViewedFile & {
  filename?: string;
  className?: string;
  /** The person has opened a copy that can be edited. */
  onEditorOpened?: () => void;
};

export default function PptxFilePreview({ className }: PptxFilePreviewProps) {
  return <div className={className} />;
}
