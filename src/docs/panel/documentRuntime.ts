/*
 * Keeps account of the panes that show documents and sums them up as one snapshot for diagnostics.
 * Panes register with the monitor and publish metrics built from the session's state; the registry
 * passes all hosts to the derivation, which picks an owner by priority and adds counts over all of
 * them. Metrics hold a draft function instead of the text, so publishing them costs little even
 * for a long document.
 */
import {
  countActivePaneHosts,
  countVisibleHosts,
  createPaneRuntimeRegistry,
  describePanePriority,
  latestMetricsHost,
  type PaneFlags,
  type PaneHost,
  type PanePriority,
  panePriorityScore,
} from "#src/services/paneRuntime.ts";
import type { DocumentDraft, DocumentState, SaveState } from "../session/state.ts";
import { countDocumentWords } from "./words.ts";

/** How an open document is doing. Sizes are worked out for whoever reads them: long texts take a while. */
export interface DocRuntimeMetrics {
  saveState: SaveState;
  /**
   * Null when the message is empty or only blanks.
   */
  saveMessage: string | null;
  /**
   * Null as long as the state's version is negative; 0 counts as a version.
   */
  latestVersion: number | null;
  readonly markdownLength: number;
  readonly plaintextLength: number;
  readonly wordCount: number;
  /** Whether the text travels live; else it does by requests. */
  isCollaborating: boolean;
  /** How many others are in the document, and the agents among them. */
  peerCount: number;
  activeEditorCount: number;
  isAgentEditing: boolean;
  updatedAt: number;
}

export interface DocumentHostMeta extends PaneFlags {
  documentId: string;
  title: string;
  spaceId: string | null;
  tabKey: string;
}

export interface DocRuntimeSnapshot {
  owner: { instanceId: string; meta: DocumentHostMeta };
  ownerStrategy: PanePriority;
  metrics: DocRuntimeMetrics | null;
  mountedHostCount: number;
  visibleHostCount: number;
  activePaneHostCount: number;
  updatedAt: number | null;
}

type Host = PaneHost<DocumentHostMeta, DocRuntimeMetrics>;

export function buildDocRuntimeMetrics(state: DocumentState, draft: () => DocumentDraft): DocRuntimeMetrics {
  let read: DocumentDraft | undefined;
  // The draft is made at the first reading of a size and then kept, so all three sizes describe
  // the same text and it is worked out at most once per metrics object.
  const text = () => (read ??= draft());
  const { saveState, saveMessage, version, link, people, isAgentEditing } = state;
  return {
    saveState,
    saveMessage: saveMessage.trim() || null,
    latestVersion: version >= 0 ? version : null,
    // These must stay getters. Copying the object by spread would run them and do the work they
    // put off.
    get markdownLength() {
      return text().markdown.length;
    },
    get plaintextLength() {
      return text().plaintext.length;
    },
    get wordCount() {
      return countDocumentWords(text().plaintext);
    },
    isCollaborating: link === "live",
    peerCount: people.length,
    activeEditorCount: people.filter(({ type }) => type === "agent").length,
    isAgentEditing,
    updatedAt: Date.now(),
  };
}

/** The document that the person is at, of all that are open. */
function deriveDocRuntimeSnapshot(hosts: readonly Host[]): DocRuntimeSnapshot | null {
  // Sorts a copy, since the hosts belong to the registry. Without any host there is no owner and
  // the snapshot is null.
  const owner = hosts.toSorted(byPriority)[0];
  if (!owner) return null;
  const { instanceId, meta, metrics, metaUpdatedAt, metricsUpdatedAt } = owner;
  // Another pane's metrics may be newer than the owner's, and the snapshot's time takes them into
  // account. If all times are 0, it becomes null.
  const latest = latestMetricsHost(hosts)?.metricsUpdatedAt ?? 0;
  return {
    owner: { instanceId, meta },
    ownerStrategy: describePanePriority(meta),
    metrics,
    mountedHostCount: hosts.length,
    visibleHostCount: countVisibleHosts(hosts),
    activePaneHostCount: countActivePaneHosts(hosts),
    updatedAt: Math.max(metaUpdatedAt, metricsUpdatedAt, latest) || null,
  };
}

const scoreOf = ({ meta, metrics }: Host) => panePriorityScore(meta, metrics !== null);
const changedAt = (host: Host) => Math.max(host.metaUpdatedAt, host.metricsUpdatedAt);

/**
 * The higher score wins, then the host changed last, then the one registered last. Each later rule
 * counts only when the difference before it is 0.
 */
const byPriority = (a: Host, b: Host) =>
  scoreOf(b) - scoreOf(a) || changedAt(b) - changedAt(a) || b.registeredAt - a.registeredAt;

/** What the diagnostics file tells of somebody's document that is in trouble. */
export const documentRuntimeMonitor = createPaneRuntimeRegistry<
  DocumentHostMeta,
  DocRuntimeMetrics,
  DocRuntimeSnapshot
>({
  kind: "document",
  defaultMeta: { documentId: "", title: "", spaceId: null, tabKey: "" },
  // A shallow merge: fields that the update leaves out keep their value.
  mergeMeta: (meta, update) => ({ ...meta, ...update }),
  deriveSnapshot: deriveDocRuntimeSnapshot,
});
