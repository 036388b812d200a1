import { HocuspocusProvider } from "@hocuspocus/provider";
import { Doc } from "yjs";
import { DocumentCache, detectCachedContent } from "./cache.ts";
import { CONFIRMED_NOTE_DELAY_MS, NEW_COPY_DELAY_MS } from "./constants.ts";

interface CopyReports {
  /** The copy is in the document, or there is none to wait for. */
  onReady(hasContent: boolean): void;
  onProblem(text: string): void;
}

/** The document in this page, with its copy on this machine. */
export class LocalDocument {
  readonly ydoc = new Doc();
  /** Whether the document holds changes that the server has not confirmed. */
  hasUnsyncedEdits = false;
  isOver = false;
  /** Whether changes survive this page. */
  isKept = false;
  private copy: DocumentCache | undefined;
  /** Whether the server has all of the document, from here or from others. */
  private isOnServer = false;
  private noteTimer: ReturnType<typeof setTimeout> | undefined;

  /** `onUnsynced` runs whenever there are unconfirmed changes where there were none. */
  constructor(onUnsynced = () => {}) {
    this.ydoc.on("update", (_update: Uint8Array, origin: unknown) => {
      if (origin instanceof HocuspocusProvider) return this.noteSoon();
      this.isOnServer = false;
      if (this.hasUnsyncedEdits) return;
      this.hasUnsyncedEdits = true;
      onUnsynced();
    });
  }

  /** The server has every change made until now, though perhaps on no disk. */
  confirm({ isStored }: { isStored: boolean }): void {
    this.hasUnsyncedEdits = false;
    this.isOnServer = isStored;
    this.noteSoon();
  }

  /** Begins to keep a copy, once. Throws when there is no place for one. */
  keepCopy(name: string, reports: CopyReports): void {
    const { onReady, onProblem } = reports;
    this.copy ??= new DocumentCache(name, this.ydoc, {
      onLoaded: () => {
        if (this.isOver) return;
        this.isKept = true;
        onReady(detectCachedContent(this.ydoc));
      },
      onProblem: (text) => {
        if (this.isOver) return;
        this.isKept = false;
        onProblem(text);
      },
      onDeleted: () => {
        this.copy = undefined;
        this.isKept = false;
        setTimeout(() => void (this.isOver || this.keepCopy(name, reports)), NEW_COPY_DELAY_MS);
      },
    });
  }

  /** Resolves once the copy is complete, and says what the server has. */
  async flush(): Promise<void> {
    await Promise.all([this.noteOnServer(), this.copy?.flush()]);
  }

  /** Ends the document. Settles once its copy is complete. */
  async end(): Promise<void> {
    if (this.isOver) return;
    this.isOver = true;
    clearTimeout(this.noteTimer);
    try {
      await this.noteOnServer();
      await this.copy?.close();
    } finally {
      this.ydoc.destroy();
    }
  }

  /** Notes soon what the server has. While somebody types, each letter is confirmed on its own. */
  private noteSoon(): void {
    clearTimeout(this.noteTimer);
    this.noteTimer = setTimeout(() => void this.noteOnServer(), CONFIRMED_NOTE_DELAY_MS);
  }

  private async noteOnServer(): Promise<void> {
    if (this.isOnServer) await this.copy?.noteOnServer();
  }
}
