import type { ReactNode } from "react";
import type { TextKey } from "#src/locales/textKey.ts";

/** Something that only this window or its computer can find, such as the files of the opened folders. */
export interface SearchSource {
  id: string;
  /** The heading above the source's hits. */
  label: TextKey;
  /** The best ones first. The signal ends with the next letter. */
  find(words: string, signal: AbortSignal): Promise<readonly SearchHit[]>;
}

export interface SearchHit {
  id: string;
  title: string;
  /** Where the hit lies, or what was found in it. */
  detail?: string;
  icon?: ReactNode;
  open(): void | Promise<void>;
}

const sources: SearchSource[] = [];

/** Registers a source whose hits stand in the search of the whole window, behind the server's. */
export function registerSearchSource(source: SearchSource): void {
  sources.push(source);
}

export const searchSources = (): readonly SearchSource[] => sources;
