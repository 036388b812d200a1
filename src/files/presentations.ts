import type { ComponentType, ReactNode } from "react";

/** A presentation of another program, as the editor would show it. */
export interface ReadPresentation {
  /** The width of a page, in its own pixels. */
  width: number;
  height: number;
  pageCount: number;
  /** What isn't there, or looks otherwise, in words. */
  warnings: readonly string[];
  /** Stands around all pages, and brings their fonts and pictures. */
  Surroundings: ComponentType<{ children: ReactNode }>;
  /** Draws a page, counted from 0. */
  renderPage(at: number, scale: number): ReactNode;
}

type Reader = (bytes: Uint8Array<ArrayBuffer>, name: string) => Promise<ReadPresentation>;

let reader: Reader | undefined;

/** The slides know how decks are read and drawn: so a file looks the same before and after somebody edits it. */
export const registerPresentationReader = (read: Reader): void => void (reader = read);

export function readPresentation(...file: Parameters<Reader>): Promise<ReadPresentation> {
  if (!reader) throw new Error("Nobody reads presentations.");
  return reader(...file);
}
