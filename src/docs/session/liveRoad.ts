import type { Node } from "@tiptap/pm/model";
import type { Doc } from "yjs";
import { sharedName } from "#protocol/collab.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { ownCollabUser } from "#src/accounts/collabUser.ts";
import { readCopyOf } from "#src/realtime/collabCopies.ts";
import { acquireSharedCollabProvider, followDisconnectLimit } from "#src/realtime/collabDocument.ts";
import type { CollabProvider, CollabProviderState } from "#src/realtime/collabProvider.ts";
import { CollabStatus } from "#src/realtime/collabStatus.tsx";
import { allConfirmed, hasToGiveWay, isLevelWith, isOnline } from "#src/realtime/liveDocument.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { COLLAB_WS_URLS } from "#src/services/apiConfig.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { keepBlocks, keepInHistory, sendLeftDraft } from "./leftWords.ts";
import { watchOfflineWords } from "./offlineWords.ts";
import { type DocumentText, draftOf } from "./text.ts";

const log = createLogger("KivDoc");

interface Owner {
  documentId: string;
  text(): DocumentText | undefined;
  version(): number;
  /** There is one to show. `isNew`: what the editor holds must not flow into it. */
  showText(shared: Doc, people: CollabProvider, isNew: boolean): void;
  /** The connection stays closed though the server answers. */
  giveWay(): void;
  follow(state: CollabProviderState, provider: CollabProvider): void;
}

export type LiveRoad = Awaited<ReturnType<typeof takeLiveRoad>>;

/** A text that everybody edits at once, over a connection that comes back by itself. */
export async function takeLiveRoad(owner: Owner, organizationId: string) {
  const { documentId } = owner;
  const user = ownCollabUser();
  const documentName = sharedName(organizationId, "doc", documentId);
  const [token, copy] = await Promise.all([
    getApiAccessToken(),
    // before the connection adds to it what others have written
    readCopyOf(documentName, user.id).catch(() => undefined),
  ]);

  const words = watchOfflineWords(copy);
  /** The text as the server last had it. */
  let confirmed: Node | undefined;
  let [wasOnline, wasLevel, isAwayTooLong] = [false, false, false];
  /** While the text goes the other way. */
  let isAside = false;
  /** What the editor holds belongs to the past. */
  let isStale = false;
  let isKeeping = false;

  const lease = acquireSharedCollabProvider(`${documentName}@${user.id}`, {
    serverUrl: COLLAB_WS_URLS.docs,
    documentName,
    token: token ?? "",
    user,
    onStoreFailed: () => toast.error(i18n.t("kivdoc:storeFailed", "内容保存失败，请检查网络连接")),
  });
  const { provider } = lease;

  function follow() {
    const state = provider.getState();
    const isNowOnline = isOnline(state.status);
    if (isNowOnline && !wasOnline) words.beforeMerge(state.ydoc);
    wasOnline = isNowOnline;
    if (!isAside) followText(state);
    owner.follow(state, provider);
  }

  function followText(state: CollabProviderState) {
    if (hasToGiveWay(state, isAwayTooLong)) return owner.giveWay();
    const { status, ydoc, hasCachedContent } = state;
    const isLevel = isLevelWith(status);
    if (hasCachedContent || isLevel) {
      owner.showText(ydoc, provider, isStale);
      isStale = false;
    }
    if (isLevel && !wasLevel) void sendLeft();
    wasLevel = isLevel;
    const areRefused = status === CollabStatus.EDITS_REFUSED;
    if (areRefused) void keepRefused();
    if (!isLevel || (provider.hasUnsyncedEdits() && !areRefused)) return;
    confirmed = owner.text()?.editor.state.doc;
    void keepLost(words.afterMerge(ydoc));
  }

  /** What an earlier window could not save. */
  async function sendLeft() {
    try {
      const outcome = await sendLeftDraft(documentId);
      if (outcome === "restored") toast.success(i18n.t("kivdoc:offlineDraftRestored", "已恢复本地草稿"));
      if (outcome === "kept") tellKept();
    } catch (error) {
      log.warn("a draft waits on this computer:", error);
    }
  }

  async function keepLost(blocks: readonly DocumentNode[]) {
    if (blocks.length === 0) return;
    await keepBlocks(documentId, blocks);
    toast({
      title: i18n.t("kivdoc:lostBlocks", "你离线时编辑的内容已被他人删除"),
      description: i18n.t("kivdoc:lostBlocksDesc", "你写的文字已保存为恢复草稿，可在版本历史中查看。"),
    });
  }

  /** This person may only read by now. What they wrote before they heard of it is theirs. */
  async function keepRefused() {
    const text = owner.text();
    if (!text || isKeeping) return;
    isKeeping = true;
    try {
      await keepInHistory(documentId, draftOf(text.editor), owner.version());
      text.unlink();
      startOver();
      tellKept();
    } catch (error) {
      log.warn("refused edits wait on this computer:", error);
    }
    isKeeping = false;
  }

  /** Drops what only this window knows: it has gone another way, or may not go at all. */
  function startOver() {
    isStale = true;
    void provider.forceReconnect();
  }

  const endings = [
    provider.subscribe(follow),
    followDisconnectLimit(provider, (isOver) => {
      isAwayTooLong = isOver;
      follow();
    }),
    lease.release,
  ];
  return {
    provider,
    follow,
    confirmed: () => confirmed,
    /** From now on it only tells how the connection is doing. */
    pause: () => void (isAside = true),
    startOver,
    resume() {
      isAside = false;
      follow();
    },
    settled: () => allConfirmed(provider),
    retry() {
      if (provider.getState().status === CollabStatus.FORCE_CLOSED) provider.reload();
      else provider.recoverConnection("manual");
    },
    end() {
      for (const end of endings) end();
    },
  };
}

const tellKept = () =>
  toast({
    title: i18n.t("kivdoc:syncedLatest", "已同步最新内容"),
    description: i18n.t("kivdoc:keptAsDraft", "未同步编辑已保存为恢复草稿，可在版本历史中查看。"),
  });
