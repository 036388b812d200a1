/*
 * Keeps, for each session, a list of what its model can't do, in the chat runtime store. A notice
 * goes in once; dismissing marks it instead of removing it, so that the next run's repetition
 * still finds it and stays quiet. Clearing for another model removes the entries, and with them
 * that memory.
 */
import type { CapabilityNotice } from "#protocol/agent/events.ts";
import { createLogger } from "#src/services/log.ts";
import { without } from "#src/services/byId.ts";
import type { CapabilityBanner } from "./types.ts";
import { changeRuntime, runtimeState } from "./useChatRuntimeStore.ts";

/** What the model of a session can't do. Every run says it again, and the person reads it once. */

const MAX_BANNERS = 10;
const log = createLogger("CapabilityBanners");

export function pushCapabilityBanner(sessionId: string, notice: CapabilityNotice): void {
  if (notice.kind !== "downgrade" && notice.kind !== "warning")
    return log.debug("a notice of an unknown kind", notice.kind);
  const banners = bannersOf(sessionId);
  // The oldest go first when there are more than ten. A dismissed banner pushed out this way would
  // be shown again.
  if (!banners.some((one) => isSame(one, notice))) write(sessionId, [...banners, notice].slice(-MAX_BANNERS));
}

export function dismissCapabilityBanner(sessionId: string, banner: CapabilityBanner): void {
  const banners = bannersOf(sessionId);
  write(
    sessionId,
    banners.map((one) => (isSame(one, banner) ? { ...one, isDismissed: true } : one)),
  );
}

/** Drops what was said of another model than this one, which goes on. */
export function clearCapabilityBanners(sessionId: string, modelId: string): void {
  const banners = bannersOf(sessionId);
  const kept = banners.filter(({ model }) => model === modelId);
  // Writes only if something was dropped, so choosing the same model again leaves the store alone.
  if (kept.length < banners.length) write(sessionId, kept);
}

const bannersOf = (sessionId: string) => runtimeState().capabilityBannersBySessionId[sessionId] ?? [];

/**
 * The model isn't compared: the same notice about another model counts as a repetition until the
 * list is cleared.
 */
const isSame = (a: CapabilityNotice, b: CapabilityNotice) =>
  a.kind === b.kind && a.feature === b.feature && a.fallback_to === b.fallback_to;

/**
 * A session without banners loses its key instead of keeping an empty list.
 */
function write(sessionId: string, banners: readonly CapabilityBanner[]): void {
  changeRuntime(({ capabilityBannersBySessionId: all }) => ({
    capabilityBannersBySessionId:
      banners.length > 0 ? { ...all, [sessionId]: banners } : without(all, sessionId),
  }));
}
