import type { ReactNode } from "react";

/** A kind of file that can be looked at, and how it is drawn. */
export interface LocalFilePreviewFormat {
  /**
   * The kind of file, in lower case. "html", "text", "json" and "markdown" are texts, "image", "video" and "audio" play
   * by themselves; "pdf", "docx", "xlsx", "pptx" and "csv" also show in the lightbox.
   */
  fileType: string;
  /** The endings of such files, with their dots. */
  extensions: readonly string[];
  /** Whole names of files that have no ending, as they are written. */
  fileNames?: readonly string[];
  /** Draws a file from this computer. */
  renderPreview(props: FilePreviewProps): ReactNode;
  /** Draws a file from anywhere else. */
  renderBinaryPreview?(props: BinaryPreviewProps): ReactNode;
  /** The largest file that is fetched to be seen. */
  maxBinaryPreviewBytes?: number;
}

export interface FilePreviewProps {
  filePath: string;
  fileName: string;
  className?: string;
}

export interface BinaryPreviewProps {
  data: Uint8Array<ArrayBuffer>;
  fileName: string;
  className?: string;
}

/** The known formats. No two share a type, an ending or a name. */
export class LocalFilePreviewFormatRegistry {
  readonly #byFileType = new Map<string, LocalFilePreviewFormat>();
  readonly #byExtension = new Map<string, LocalFilePreviewFormat>();
  readonly #byFileName = new Map<string, LocalFilePreviewFormat>();

  constructor(formats: readonly LocalFilePreviewFormat[] = []) {
    for (const format of formats) this.register(format);
  }

  /** Refuses a format as a whole. */
  register(format: LocalFilePreviewFormat): void {
    const { fileType, fileNames = [] } = format;
    if (this.#byFileType.has(fileType))
      throw new Error(`LocalFilePreviewFormat fileType 重复注册：${fileType}`);
    const extensions = new Set<string>();
    for (const written of format.extensions) {
      const extension = written.toLowerCase();
      if (!extension.startsWith("."))
        throw new Error(`LocalFilePreviewFormat.extensions 必须以 "." 开头：${written}`);
      if (this.#byExtension.has(extension) || extensions.has(extension))
        throw new Error(`LocalFilePreviewFormat extension 重复注册：${extension}`);
      extensions.add(extension);
    }
    const known = fileNames.find((name) => this.#byFileName.has(name));
    if (known !== undefined) throw new Error(`LocalFilePreviewFormat fileName 重复注册：${known}`);

    const stored = { ...format, extensions: [...extensions], fileNames: [...fileNames] };
    this.#byFileType.set(fileType, stored);
    for (const extension of extensions) this.#byExtension.set(extension, stored);
    for (const name of fileNames) this.#byFileName.set(name, stored);
  }

  getByFileType(fileType: string): LocalFilePreviewFormat | undefined {
    return this.#byFileType.get(fileType.toLowerCase());
  }

  /** The format of a file by its whole name, else by the longest ending that fits. */
  getByPath(path: string): LocalFilePreviewFormat | undefined {
    const named = this.#byFileName.get(path.split(/[\\/]/).at(-1)!);
    if (named) return named;
    const lower = path.toLowerCase();
    const fitting = this.extensions().filter((extension) => lower.endsWith(extension));
    const [longest] = fitting.toSorted((one, other) => other.length - one.length);
    return this.#byExtension.get(longest ?? "");
  }

  /** All endings in the order of their registration, like the formats. */
  extensions = (): string[] => [...this.#byExtension.keys()];
  formats = (): LocalFilePreviewFormat[] => [...this.#byFileType.values()];
}
