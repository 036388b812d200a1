import { create } from "zustand";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { openDraftConversation } from "#src/chat/sessions/newTask.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { registeredDomains } from "#src/shell/domains.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import { type SettingsRoute, useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { openTaskPage, taskPages } from "#src/shell/taskPages.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";

/**
 * Where a person can be: on a page of the settings, in a domain, on a page among the tasks, in a conversation, or at a
 * workspace's new task.
 */
export type Place =
  | { settings: SettingsRoute | null }
  | { page: string }
  | { domain: string; at: unknown }
  | { spaceId: string; sessionId: string | null };

interface PlacesState {
  places: readonly Place[];
  /** The index of the place where the person is. */
  at: number;
}

/** The places of this window's life, for the way back and forth. */
export const usePlacesStore = create<PlacesState>()(() => ({ places: [], at: -1 }));

registerStoreReset("places", usePlacesStore);

const KEPT_PLACES = 50;
/** How long to wait for a conversation: on the way there its workspace may show another one for a moment. */
const SETTLE_MS = 300;

const KEPT = "place";

/** Called once, when the window starts. After a reload it shows what it showed before. */
export function followPlaces(): void {
  const { userId, place: kept } = (readFromWindow(KEPT) ?? {}) as { userId?: string | null; place?: Place };
  // tasks come back by themselves
  if (kept && userId === accounts().userId() && !("spaceId" in kept)) {
    if (isThere(kept)) goTo(kept);
    // what was open there has gone
    else if ("domain" in kept && findDomain(kept.domain))
      useMainNavStore.getState().setCurrentTab(kept.domain);
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  const noteLater = () => {
    clearTimeout(timer);
    timer = setTimeout(note, SETTLE_MS);
  };
  useMainNavStore.subscribe(noteLater);
  useAppPageStore.subscribe(noteLater);
  useSettingsSpaceStore.subscribe(noteLater);
  useSpaceStore.subscribe((state, before) => state.selectedSpace !== before.selectedSpace && noteLater());
  useChatStore.subscribe(
    (state, before) => state.currentSessionIdBySpaceId !== before.currentSessionIdBySpaceId && noteLater(),
  );
  for (const { place } of registeredDomains()) place?.subscribe(noteLater);
  // a reload right after a step, too, leads back to it
  window.addEventListener("pagehide", note);
  noteLater();
}

/** Goes to the next place in this direction that is still there. */
export function stepThroughPlaces(step: 1 | -1): void {
  const { places, at } = usePlacesStore.getState();
  const next = nextPlace(places, at, step);
  if (next === undefined) return;
  usePlacesStore.setState({ at: next });
  goTo(places[next]!);
}

export function nextPlace(places: readonly Place[], at: number, step: 1 | -1): number | undefined {
  for (let index = at + step; index >= 0 && index < places.length; index += step)
    if (isThere(places[index]!)) return index;
  return undefined;
}

function note(): void {
  const place = currentPlace();
  keepInWindow(KEPT, { userId: accounts().userId(), place });
  if (!place) return;
  const { places, at } = usePlacesStore.getState();
  if (isSame(places[at], place)) return;
  const next = [...places.slice(0, at + 1), place].slice(-KEPT_PLACES);
  usePlacesStore.setState({ places: next, at: next.length - 1 });
}

export function currentPlace(): Place | undefined {
  const { currentTab } = useMainNavStore.getState();
  if (currentTab === "me") return { settings: useSettingsSpaceStore.getState().route };
  const domain = findDomain(currentTab);
  if (domain) return { domain: domain.id, at: domain.place?.current() ?? null };
  const { activePage } = useAppPageStore.getState();
  if (isTaskPage(activePage)) return { page: activePage };
  const spaceId = useSpaceStore.getState().selectedSpace?.id;
  return spaceId === undefined
    ? undefined
    : { spaceId, sessionId: useChatStore.getState().currentSessionIdBySpaceId[spaceId] ?? null };
}

export function goTo(place: Place): void {
  if ("settings" in place) {
    if (place.settings) useSettingsSpaceStore.getState().setRoute(place.settings);
    else useMainNavStore.getState().setCurrentTab("me");
  } else if ("domain" in place) {
    useMainNavStore.getState().setCurrentTab(place.domain);
    findDomain(place.domain)?.place?.goTo(place.at);
  } else if ("page" in place) openTaskPage(place.page);
  else if (place.sessionId) void enterChatSession(place.spaceId, place.sessionId);
  else openDraftConversation(place.spaceId);
}

const isTaskPage = (id: string | null): id is string => taskPages().some((page) => page.id === id);

const findDomain = (id: string) => registeredDomains().find((domain) => domain.id === id);

function isThere(place: Place): boolean {
  if ("settings" in place) return true;
  if ("domain" in place) return findDomain(place.domain)?.place?.isThere(place.at) ?? true;
  if ("page" in place) return isTaskPage(place.page);
  if (place.sessionId) return useChatStore.getState().getSessionById(place.sessionId) !== undefined;
  return useSpaceStore.getState().spaces.some(({ id }) => id === place.spaceId);
}

/** Comparing as JSON is enough: both have the same fields in the same order. */
const isSame = (one: Place | undefined, other: Place) => JSON.stringify(one) === JSON.stringify(other);
