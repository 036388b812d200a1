import { HocuspocusProvider } from "@hocuspocus/provider";
import { Doc } from "yjs";
import { DocumentCache, hasContent } from "./cache.ts";

interface CopyReports {
  /** The copy is in the document, or there is none to wait for. */
  onReady(hasContent: boolean): void;
  onProblem(text: string): void;
}

/** The document in this page, with its copy on this machine. */
export class LocalDocument {
  readonly ydoc = new Doc();
  /** Whether it holds changes that the server has not confirmed. */
  hasUnsyncedEdits = false;
  isOver = false;
  /** Whether changes survive this page. */
  isKept = false;
  private copy: DocumentCache | undefined;

  constructor() {
    this.ydoc.on("update", (_update: Uint8Array, origin: unknown) => {
      if (!(origin instanceof HocuspocusProvider)) this.hasUnsyncedEdits = true;
    });
  }

  /** Once. Throws when there is no place for a copy. */
  keepCopy(documentName: string, { onReady, onProblem }: CopyReports): void {
    this.copy ??= new DocumentCache(documentName, this.ydoc, {
      onLoaded: () => {
        if (this.isOver) return;
        this.isKept = true;
        onReady(hasContent(this.ydoc));
      },
      onProblem: (text) => {
        if (this.isOver) return;
        this.isKept = false;
        onProblem(text);
      },
    });
  }

  async flush(): Promise<void> {
    await this.copy?.flush();
  }

  end(): void {
    if (this.isOver) return;
    this.isOver = true;
    const { copy, ydoc } = this;
    if (copy) void copy.close().finally(() => ydoc.destroy());
    else ydoc.destroy();
  }
}
