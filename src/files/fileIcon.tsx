import { endingOf } from "#protocol/mediaTypes.ts";
import {
  File,
  FileArchive,
  FileCode,
  FileMusic,
  FilePlay,
  FileSpreadsheet,
  FileText,
  Image,
  type LucideIcon,
  Presentation,
} from "lucide-react";
import { type FileKind, kindOfName } from "./pane/fileKind.ts";

const BY_KIND: Record<FileKind, LucideIcon> = {
  text: FileCode,
  markdown: FileText,
  picture: Image,
  pdf: FileText,
  video: FilePlay,
  audio: FileMusic,
};

/** Files that aren't text, though nothing here shows them yet. */
const OTHERS: [icon: LucideIcon, endings: string][] = [
  [FileText, "txt log doc docx odt rtf pages epub"],
  [FileSpreadsheet, "csv tsv xls xlsx ods numbers"],
  [Presentation, "ppt pptx odp key"],
  [Image, "heic heif tif tiff psd"],
  [FilePlay, "mov mkv avi"],
  [FileArchive, "zip gz tar tgz 7z rar xz"],
];

export function FileIcon({ name }: { name: string }) {
  const ending = endingOf(name);
  const other = OTHERS.find(([, endings]) => endings.split(" ").includes(ending))?.[0];
  const Icon = ending ? (other ?? BY_KIND[kindOfName(name)]) : File;
  return <Icon size={16} aria-hidden />;
}
