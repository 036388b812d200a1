/*
 * Opens a hit according to its type and turns a failure on the way into a message to the person.
 * Most of the work is for resources: a Drive scope, a project or a workspace is settled on first,
 * then the place to reveal in a document is stored, and only then is the resource opened, so that
 * the document can find the reveal waiting. Spaces are shown by way of `showSpace`, which reports
 * a missing space instead of throwing and leaves it to its callers what to say.
 */
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { useKivDocRevealStore } from "#src/docs/useKivDocRevealStore.ts";
import { openConversationOrTell } from "#src/im/openMessages.ts";
import { resourceRouter } from "#src/opening/resourceRouter.ts";
import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import { resolveActiveSpaceTarget } from "#src/spaces/activeSpace.ts";
import { useSpaceListStore } from "#src/spaces/useSpaceListStore.ts";
import { openProject } from "#src/spaces/useProjectStore.ts";
import { isProject, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import type { SearchHighlight } from "#protocol/api/search.ts";
import { termsOf } from "#protocol/search/terms.ts";
import { openInProject } from "#src/projects/scope.ts";
import { driveScopeKey, shownDriveKey } from "#src/resources/driveScope.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { goIntoActiveTab } from "../canvas/tabCommands.ts";
import type { OpenedHit } from "./searchMemory.ts";

export type HitToOpen = OpenedHit & { snippet?: string; highlight?: SearchHighlight };

const log = createLogger("searchResultNavigation");

/** Takes the person to what they have found, at the very place where the words stand. */
export async function navigateToSearchResult(hit: HitToOpen, committedQuery = ""): Promise<void> {
  try {
    // The `await` inside the `try` matters: without it, a rejection from an asynchronous opener
    // would pass by the `catch`.
    await OPENERS[hit.type](hit, committedQuery);
  } catch (error) {
    log.error("navigate failed:", error);
    toast.error(i18n.t("globalSearch:navigate.failed", "无法打开，请稍后重试"));
  }
}

/**
 * Typed as a record over all hit types, so a new type doesn't compile until it has an opener.
 */
const OPENERS: Record<HitToOpen["type"], (hit: HitToOpen, query: string) => unknown> = {
  async message({ id, space_id = null, session_id }, query) {
    if (!session_id) return;
    const isThere = await enterChatSession(space_id, session_id, {
      // a conversation that was found by its title has no such place
      ...(id !== session_id && { messageId: id, highlightTerms: termsOf(query) }),
    });
    // The composer is focused only if the conversation was really entered.
    if (isThere) chatActions().focusComposer(session_id);
  },
  space: ({ id }) => {
    // Projects are also in the list of spaces but have their own way of opening, so this check
    // comes first.
    if (isOfProject(id)) openProject(id);
    else if (!showSpace(id)) tellNoSpace();
  },
  agent({ metadata }) {
    // Only the first space of an agent is tried. Having none is told as information, having one
    // that can't be shown as an error.
    const [spaceId] = metadata?.space_ids ?? [];
    if (!spaceId) toast.info(i18n.t("globalSearch:navigate.agentNoSpace", "该 Agent 暂无可进入的 Space"));
    else if (!showSpace(spaceId))
      toast.error(i18n.t("globalSearch:navigate.agentSpaceNotFound", "该 Agent 的主 Space 不在当前列表中"));
  },
  resource: openResource,
  // A missing or non-numeric id becomes NaN and a zero is falsy, so both end as undefined; "42"
  // becomes 42.
  im: ({ session_id, metadata }) =>
    openConversationOrTell(session_id ?? null, Number(metadata?.["message_id"]) || undefined),
};

async function openResource(hit: HitToOpen, query: string): Promise<void> {
  const { title, space_id, metadata = {} } = hit;
  const type = metadata.item_type && contextRegistry.normalizeBackendType(metadata.item_type);
  // the same tab as from the lists
  const id = (type === "file" && metadata.context_item_id) || hit.id;
  // Checked before anything is shown or switched, so an unsupported type leaves the window as it
  // was.
  if (!type || !contextRegistry.getHandler(type)) {
    toast.error(i18n.t("globalSearch:navigate.resourceTypeUnsupported", "暂不支持打开该类型资源"));
    return;
  }
  // A hit without a space of its own is opened in the active one.
  const activeSpaceId = space_id ?? resolveActiveSpaceTarget().spaceId;
  // The Drive scope is settled in this order: a Drive that is shown wins; otherwise a known space
  // means no Drive; with neither, the organisation's Drive is used, if there is an organisation.
  const organizationId = accounts().organizationId();
  // somebody without a workspace still has their Drive
  const driveKey =
    shownDriveKey() ?? (activeSpaceId || !organizationId ? undefined : driveScopeKey(organizationId));
  // A hit in a project leaves here, before `showSpace` could select the project like an ordinary
  // workspace.
  if (!driveKey && space_id && isOfProject(space_id)) {
    if (type === "kivdoc") prepareDocumentHitReveal(hit, id, query);
    return openInProject(space_id, { type, id, title });
  }
  // what lies in nobody's workspace opens beside what the person is at
  const spaceId = driveKey ? null : activeSpaceId;
  // With a Drive scope no space is switched. Otherwise the space has to be shown first, as the tab
  // is opened within it.
  if (!driveKey && (!spaceId || !showSpace(spaceId))) return tellNoSpace();
  // Comes after the check above, so a space that can't be shown leaves no reveal waiting for a
  // document that wasn't opened.
  if (type === "kivdoc") prepareDocumentHitReveal(hit, id, query);
  const pointer = parseResourcePointer(serializeSelfFormat({ type, id, meta: { title } }));
  const { outcome, ...rest } = await resourceRouter.open(spaceId, pointer, { tabScopeKey: driveKey });
  if (outcome === "error") toast.error((rest as { errorMessage: string }).errorMessage);
  else if (outcome === "in_space_opened") goIntoActiveTab(driveKey ?? resolveSpaceTabScopeKey(spaceId!));
}

/** The document shows the place where the words stand, once it is open. Those of its title stand in no place. */
function prepareDocumentHitReveal(
  { snippet = "", highlight = {}, metadata = {} }: HitToOpen,
  documentId: string,
  committedQuery: string,
): void {
  const marked = highlight.content ?? highlight.preview;
  // The single id goes first, then the list; missing ids are dropped.
  const blockIds = [metadata.block_id, ...((metadata["block_ids"] as string[] | undefined) ?? [])].filter(
    (blockId) => blockId !== undefined,
  );
  // The text is taken from the snippet and only when the body was marked. The ellipses at its ends
  // are no part of the document: "…the plan is ready…" becomes "the plan is ready".
  const fullText = marked && committedQuery ? snippet.replace(/^…|…$/g, "").trim() : "";
  // A match in the title alone has neither blocks nor text, so no reveal is stored.
  if (blockIds.length === 0 && !fullText) return;
  useKivDocRevealStore.getState().setPendingReveal(documentId, {
    kind: "doc_selection",
    takesKeyboard: true,
    ...(blockIds.length > 0 && { blockIds }),
    ...(fullText && { fullText }),
  });
}

const isOfProject = (spaceId: string) =>
  useSpaceStore.getState().spaces.some((space) => space.id === spaceId && isProject(space));

/** Shows a space; false when it is not in the list. */
export function showSpace(spaceId: string): boolean {
  const isShown = useSpaceStore.getState().selectedSpace?.id === spaceId;
  // Returns before the page and the tab are changed, so a failed attempt leaves the view alone. A
  // space that is selected already isn't selected again, but an app page lying over it is still
  // closed.
  if (!isShown && !useSpaceListStore.getState().selectSpaceBySpaceId(spaceId)) return false;
  useAppPageStore.getState().closeAppPage();
  useMainNavStore.getState().setCurrentTab("agent");
  return true;
}

function tellNoSpace(): void {
  toast.error(
    i18n.t("globalSearch:navigate.spaceNotFound", "该 Space 不在当前列表中（可能正在加载或无访问权限）"),
  );
}
