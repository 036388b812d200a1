/*
 * Chooses the icon for a file name in three steps: by the whole name, by the longest known ending,
 * and last by the kind that decides how the file is shown. The two name tables are built once,
 * when the module loads, and `FileIcon` draws what `resolveFileIcon` finds.
 */
import { endingOf } from "#protocol/mediaTypes.ts";
import {
  Container,
  Database,
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileCog,
  FileDiff,
  FileKey,
  FileLock,
  FileMusic,
  FilePlay,
  FileSpreadsheet,
  FileTerminal,
  FileText,
  FileType,
  Image,
  type LucideIcon,
  Presentation,
  Scale,
} from "lucide-react";
import { createElement } from "react";
import { type FileKind, kindOfName } from "./pane/fileKind.ts";

/**
 * The type asks for an entry per `FileKind`, so a new kind doesn't compile until it has an icon
 * here.
 */
const BY_KIND: Record<FileKind, LucideIcon> = {
  text: FileCode,
  markdown: FileText,
  picture: Image,
  pdf: FileText,
  video: FilePlay,
  audio: FileMusic,
};

/** What files are called that say more by their whole name, in small letters. */
const BY_NAME = iconsOf([
  [FileText, "readme changelog authors todo"],
  [Scale, "license licence copying license.txt license.md"],
  [Container, "dockerfile containerfile docker-compose.yml docker-compose.yaml compose.yml compose.yaml"],
  [
    FileLock,
    "package-lock.json yarn.lock pnpm-lock.yaml cargo.lock poetry.lock gemfile.lock composer.lock go.sum",
  ],
  [FileTerminal, "makefile justfile procfile rakefile"],
  [FileKey, "id_rsa id_ed25519 authorized_keys known_hosts"],
  [FileCog, ".gitignore .gitattributes .gitmodules .dockerignore .npmrc .nvmrc .editorconfig .env"],
]);

/** The longest ending that is known counts. */
const BY_ENDING = iconsOf([
  [FileText, "txt log doc docx odt rtf pages epub"],
  [FileSpreadsheet, "csv tsv xls xlsx ods numbers"],
  [Presentation, "ppt pptx odp key"],
  [Image, "heic heif tif tiff psd"],
  [FilePlay, "mov mkv avi"],
  [FileArchive, "zip gz tar tgz 7z rar xz tar.gz tar.xz"],
  [FileBraces, "json jsonc json5 jsonl webmanifest"],
  [FileCog, "yaml yml toml ini conf cfg properties env env.local env.example config.js config.ts config.mjs"],
  [FileTerminal, "sh bash zsh fish ps1 bat cmd"],
  [FileKey, "pem crt cer p12 pfx"],
  [FileType, "ttf otf woff woff2"],
  [FileDiff, "diff patch"],
  [Database, "sql db sqlite sqlite3"],
  [FileLock, "lock"],
]);

/**
 * Names are split at single spaces, so none may contain one. A name listed twice gets the later
 * icon. As a function declaration it can be called by the tables above.
 */
function iconsOf(table: readonly [icon: LucideIcon, names: string][]): ReadonlyMap<string, LucideIcon> {
  return new Map(table.flatMap(([icon, names]) => names.split(" ").map((name) => [name, icon] as const)));
}

/** The icon of a file by its whole name, else by its ending; "x.tar.gz" has two. */
export function resolveFileIcon(name: string): LucideIcon {
  const lower = name.slice(name.lastIndexOf("/") + 1).toLowerCase();
  const known = BY_NAME.get(lower);
  if (known) return known;
  // Goes from the first dot to the right, so longer endings are tried first: "x.tar.gz" matches
  // "tar.gz" at once, while "my.app.config.ts" fails with "app.config.ts" and then matches
  // "config.ts" before a bare "ts" is tried.
  for (let at = lower.indexOf("."); at >= 0; at = lower.indexOf(".", at + 1)) {
    const icon = BY_ENDING.get(lower.slice(at + 1));
    if (icon) return icon;
  }
  // Endings missing from the table, such as "ts" or "md", get their icon by kind; a name without
  // an ending gets the plain one.
  return endingOf(name) ? BY_KIND[kindOfName(name)] : File;
}

/**
 * Hidden from screen readers, so whoever uses it must give the file's name in words.
 */
export const FileIcon = ({ name }: { name: string }) =>
  createElement(resolveFileIcon(name), { size: 16, "aria-hidden": true });
