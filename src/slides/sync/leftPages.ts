import { type ProjectPage, SLIDE } from "#protocol/api/slide.ts";
import { newId } from "#protocol/ids.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { isSame } from "#protocol/slides/same.ts";
import { createAccountRecords } from "#src/services/accountRecords.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import i18n from "#src/services/i18n.ts";
import { isWorkUnderWay } from "#src/services/workOfWindows.ts";
import { toast } from "#src/ui/toast.tsx";
import { isConflict } from "./persistence.ts";

/** Pages that can't simply go to where they were made. None is dropped before it lies somewhere else. */

/** What somebody has changed in a deck and no server has. */
export interface LeftPages {
  /** The id of the window's work on the deck: each has its own, and brings it to the server while it is there. */
  id: string;
  projectId: string;
  pages: ProjectPage[];
  /** The version from which they began; null where they have no place in it any more. */
  baseVersion: number | null;
}

const { read, change } = createAccountRecords("kivslide-left-pages", 3, { left: "id" }, { decks: "left" });

export const listLeftPages = (): Promise<LeftPages[]> =>
  read("left", (left) => answerTo<LeftPages[]>(left.getAll()));

export const dropLeftPages = (id: string): Promise<void> => change("left", (left) => left.delete(id));

/** Leaves pages on this computer until the server takes them. */
export const leavePages = ({
  pages,
  ...rest
}: Omit<LeftPages, "pages"> & { pages: readonly SlidePage[] }): Promise<void> =>
  change("left", (left) => left.put({ ...rest, pages: slidePagesToProjectPages(pages) } satisfies LeftPages));

/**
 * Keeps pages beside the versions of the deck, where their author finds them; until the server answers, on this
 * computer.
 */
export async function keepInHistory(projectId: string, pages: readonly SlidePage[]): Promise<void> {
  if (pages.length === 0) return;
  try {
    await keep(projectId, slidePagesToProjectPages(pages));
  } catch {
    await leavePages({ id: newId(), projectId, pages, baseVersion: null });
  }
  tellKept();
}

const keep = (projectId: string, pages: ProjectPage[]) =>
  apiService.call(SLIDE.KEEP_DRAFT(projectId), { body: { base_version: null, pages } });

/**
 * Brings what earlier windows could not save to the server: into the deck if nobody has written since, else into its
 * history. Fails while the server can't be asked, and leaves it here.
 */
export async function sendLeftPages(projectId: string): Promise<void> {
  for (const left of await listLeftPages())
    if (left.projectId === projectId && !(await isWorkUnderWay(left.id))) await send(left);
}

async function send(left: LeftPages): Promise<void> {
  const { projectId } = left;
  const { pages, version, role } = await apiService.call(SLIDE.DETAIL(projectId));
  const there = new Map(pages!.map((page) => [page.id, page]));
  const missing = left.pages.filter((page) => !isSame(there.get(page.id), page));
  const mayReplace = left.baseVersion === version && role !== "viewer";
  if (missing.length > 0 && !(mayReplace && (await replace(projectId, missing, version)))) {
    await keep(projectId, missing);
    tellKept();
  }
  await dropLeftPages(left.id);
}

async function replace(projectId: string, pages: readonly ProjectPage[], base_version: number) {
  try {
    const changed_pages = Object.fromEntries(pages.map((page) => [page.id, page]));
    await apiService.call(SLIDE.SAVE_CHANGED_PAGES(projectId), { body: { base_version, changed_pages } });
    return true;
  } catch (error) {
    if (isConflict(error) || (error instanceof ApiError && error.status === 403)) return false;
    throw error;
  }
}

const tellKept = () =>
  toast({
    title: i18n.t("kivdoc:syncedLatest"),
    description: i18n.t("kivdoc:keptAsDraft"),
  });
