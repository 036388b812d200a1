import { createLogger } from "#src/services/log.ts";

/** Remembers which sections of the panels somebody has collapsed, from one start to the next. */

const KEY_PREFIX = "norvane:section:";

const log = createLogger("SectionPanel");

/** Where sections remember whether they are open; nothing where the page may not store anything. */
export function getSectionStorage(): Storage | undefined {
  try {
    return globalThis.localStorage;
  } catch {
    return undefined;
  }
}

export function readSectionCollapsed(
  storage: Storage | undefined,
  sectionId: string,
  fallback: boolean,
): boolean {
  const stored = storage?.getItem(sectionStorageKey(sectionId));
  return stored == null ? fallback : stored === "collapsed";
}

export function writeSectionCollapsed(
  storage: Storage | undefined,
  sectionId: string,
  collapsed: boolean,
): void {
  try {
    storage?.setItem(sectionStorageKey(sectionId), collapsed ? "collapsed" : "expanded");
  } catch (error) {
    log.warn("the section's state could not be stored:", error);
  }
}

const sectionStorageKey = (sectionId: string) => KEY_PREFIX + sectionId;
