import {
  type CreateSlideProjectRequest,
  type EmbeddedFont,
  SLIDE,
  type ThemeFonts,
} from "#protocol/api/slide.ts";
import type { RetryConfig } from "#protocol/host/http.ts";
import type { Presentation } from "#protocol/slides/model.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { computeSlideSaveDiff, type SlideSaveBaseline } from "#protocol/slides/saveDiff.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";

/** Decks as they travel by requests: while the live connection is closed, and where a deck begins as a file. */

const log = createLogger("SlideEditorHost");

interface SlideFontMeta {
  embedded_fonts: EmbeddedFont[];
  theme_fonts: ThemeFonts;
}

/** What belongs to one open deck, and outlives each save. */
export interface SlideSaveContext {
  /** The deck's id; empty until the server has it. */
  projectId: string;
  pendingProject?: Promise<string | undefined> | undefined;
  pendingGeneration?: number | undefined;
  /** Rises when another deck takes the place of this one: what was begun before has no effect any more. */
  generation: number;
  fonts?: SlideFontMeta | undefined;
  mustSendFonts: boolean;
  baseline: SlideSaveBaseline | null;
  savedMeta: { name: string; themeFingerprint: string } | null;
  /** The version of the server's deck, as this window knows it: it refuses to write over a later one. */
  version?: number | undefined;
  /** Where a deck without a project shall lie. */
  scope?(): { organizationId: string | null; spaceId: string | null };
}

export interface SlideSaveResult {
  projectId: string;
  version?: number;
  /** The pages are saved; name, theme and fonts are not. */
  metaError?: ApiError;
  failedMetaName?: string;
}

const retry = (maxRetries: number, retryDelay: number): RetryConfig => ({
  maxRetries,
  retryDelay,
  retryBackoff: 2,
  retryableStatuses: [408, 429, 500, 502, 503, 504],
});
const RETRIES = { changed: retry(3, 800), all: retry(5, 1000), leaving: retry(2, 500) };

export const isConflict = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 409 || error.code === "VERSION_CONFLICT");

/**
 * Saves a deck; answers nothing where that failed. Fails only when somebody else has written first, or may not be
 * asked.
 */
export async function saveSlidePresentation(
  presentation: Presentation,
  context: SlideSaveContext,
  generation: number,
): Promise<SlideSaveResult | null> {
  const isStale = () => generation !== context.generation;
  if (isStale()) return null;
  const isKnown = context.projectId !== "";
  try {
    const projectId = await ensureSlideProject(presentation, context, generation);
    if (!projectId || isStale()) return null;
    const diff = computeSlideSaveDiff(presentation, context.baseline);
    const send = async (path: string, pages: object, retries: RetryConfig) => {
      const data = { ...pages, ...(context.version !== undefined && { base_version: context.version }) };
      const { version } = await apiService.request<{ version?: number }>(
        { url: path, method: "POST", data },
        retries,
      );
      if (typeof version === "number") context.version = version;
    };

    let isSaved = false;
    if (isKnown && context.baseline && !diff.themeChanged && diff.hasPagePayload) {
      const changed = new Set(diff.changedPageIds);
      const pages = slidePagesToProjectPages(presentation.pages.filter(({ id }) => changed.has(id)));
      const { deletedPageIds, pageOrderChanged, nextBaseline } = diff;
      const change = {
        changed_pages: Object.fromEntries(pages.map((page) => [page.id, page])),
        ...(deletedPageIds.length > 0 && { deleted_page_ids: deletedPageIds }),
        ...(pageOrderChanged && { page_order: nextBaseline.pageOrder }),
      };
      try {
        await send(SLIDE.SAVE_CHANGED_PAGES(projectId), change, RETRIES.changed);
        isSaved = true;
      } catch (error) {
        if (isFinal(error)) throw error;
        log.warn("[SlideEditorHost] 增量保存失败，回退全量保存:", error);
      }
      if (isStale()) return null;
    }
    if (!isSaved && (diff.themeChanged || diff.hasAnyPageChange)) {
      const pages = slidePagesToProjectPages(presentation.pages);
      await send(SLIDE.SAVE_ALL_PAGES(projectId), { pages }, RETRIES.all);
      if (isStale()) return null;
    }
    context.baseline = diff.nextBaseline;
    const saved = { projectId, ...(context.version !== undefined && { version: context.version }) };
    const metaError = await saveMeta(presentation, context, diff.nextBaseline.themeFingerprint);
    if (metaError) return { ...saved, metaError, failedMetaName: presentation.name };
    log.info("[SlideEditorHost] 保存成功:", projectId);
    return { ...saved, ...(context.version !== undefined && { version: context.version }) };
  } catch (error) {
    if (isFinal(error)) throw error;
    log.error("[SlideEditorHost] 保存失败:", error);
    return null;
  }
}

/** Whether an error is final: no other attempt would end otherwise. */
const isFinal = (error: unknown) => isConflict(error) || (error instanceof ApiError && error.status === 403);

async function saveMeta(
  { name, theme }: Presentation,
  context: SlideSaveContext,
  themeFingerprint: string,
): Promise<ApiError | undefined> {
  const { savedMeta, mustSendFonts, fonts } = context;
  const isSame = savedMeta?.name === name && savedMeta.themeFingerprint === themeFingerprint;
  if (isSame && !mustSendFonts) return undefined;
  const body = { name, theme, ...(mustSendFonts && (fonts ?? { embedded_fonts: [], theme_fonts: {} })) };
  try {
    const project = await apiService.call(SLIDE.REPLACE(context.projectId), { method: "PUT", body });
    context.version = project.version;
    context.savedMeta = { name, themeFingerprint };
    context.mustSendFonts = false;
    return undefined;
  } catch (error) {
    log.warn("[SlideEditorHost] 元数据保存失败:", error);
    return error as ApiError;
  }
}

/** Makes the project of a deck that has none, once, however many saves ask for it. */
function ensureSlideProject(
  presentation: Presentation,
  context: SlideSaveContext,
  generation: number,
): Promise<string | undefined> {
  if (generation !== context.generation) return Promise.resolve(undefined);
  if (context.projectId) return Promise.resolve(context.projectId);
  if (context.pendingProject && context.pendingGeneration === generation) return context.pendingProject;
  const pending = createProject(presentation, context, generation).finally(() => {
    if (context.pendingProject !== pending) return;
    context.pendingProject = context.pendingGeneration = undefined;
  });
  [context.pendingProject, context.pendingGeneration] = [pending, generation];
  return pending;
}

async function createProject(
  { name, preset, canvasWidth, canvasHeight, theme }: Presentation,
  context: SlideSaveContext,
  generation: number,
): Promise<string | undefined> {
  const { organizationId = null, spaceId = null } = context.scope?.() ?? {};
  if (!organizationId) return void log.warn("[SlideEditorHost] 保存跳过：未选中组织");
  if (!spaceId) return void log.warn("[SlideEditorHost] 保存跳过：未选中 Space");
  const body: CreateSlideProjectRequest = {
    organization_id: organizationId,
    space_id: spaceId,
    name,
    preset,
    canvas_width: canvasWidth,
    canvas_height: canvasHeight,
    theme,
    ...context.fonts,
  };
  try {
    const { id, version } = await apiService.call(SLIDE.CREATE, { body });
    if (generation !== context.generation) return undefined;
    if (!id) return void log.error("[SlideEditorHost] 创建项目未返回 ID");
    Object.assign(context, { projectId: id, version, mustSendFonts: false });
    return id;
  } catch (error) {
    log.error("[SlideEditorHost] 创建项目失败:", error);
    return undefined;
  }
}

/**
 * Saves a deck for a window that ends. Never fails. One without a single element may be one that has never loaded: it
 * isn't sent.
 */
export async function leaveSaveSlidePresentation(
  presentation: Presentation,
  projectId: string,
  baseline: SlideSaveBaseline | null,
  version?: number,
): Promise<void> {
  const { pages } = presentation;
  const { hasAnyPageChange, themeChanged } = computeSlideSaveDiff(presentation, baseline);
  if (baseline && !hasAnyPageChange && !themeChanged) return;
  if (pages.length > 0 && pages.every(({ elements }) => elements.length === 0))
    return void log.warn("[SlideEditorHost] 离场保存跳过: 所有页面 elements 为空，可能是数据未加载");
  try {
    const data = {
      pages: slidePagesToProjectPages(pages),
      ...(version !== undefined && { base_version: version }),
    };
    await apiService.request({ url: SLIDE.SAVE_ALL_PAGES(projectId), method: "POST", data }, RETRIES.leaving);
    log.info("[SlideEditorHost] 离场保存成功:", projectId);
  } catch (error) {
    log.error("[SlideEditorHost] 离场保存失败:", error);
  }
}
