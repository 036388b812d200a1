/*
 * Shows the results of one turn as rows, and on a press those of earlier turns. The session gives
 * the space, the space gives the folder, and with the folder the turn's results are looked up by
 * its last message. Both lists go through the same row builder, and two separate open states, kept
 * by message id, decide how much of them shows. A turn without results of its own shows nothing,
 * whatever came before it.
 */
import { ChevronDown } from "lucide-react";
import { type ReactNode, useId } from "react";
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useRemoteFolder } from "#src/opening/remoteFolder.ts";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import { cx } from "#src/ui/className.ts";
import { useKeptOpen } from "../kept.ts";
import { ArtifactRow } from "./artifactRow.tsx";
import type { TurnArtifact } from "./turnArtifacts.ts";
import { useTurnArtifacts } from "./useTurnArtifacts.ts";

export interface TurnArtifactsCardProps {
  sessionId: string;
  /** The message with which the turn ends. */
  messageId: string;
  /**
   * Null becomes an empty string for the lookup of the work folder, but goes to the rows as it is.
   */
  tabScopeKey: string | null;
}

/** How many results show until somebody asks for the others. */
const MOST_SHOWN = 5;
/**
 * Has to stay below MOST_SHOWN, so that the fold never stands in for a single row.
 */
const FIRST_SHOWN = 4;

/** What came of a turn, for whoever was away meanwhile, and of those before it on a press. */
export function TurnArtifactsCard({ sessionId, messageId, tabScopeKey }: TurnArtifactsCardProps) {
  const { t } = useTranslation("chat");
  const titleId = useId();
  const spaceId = useChatStore(({ getSessionById }) => {
    const session = getSessionById(sessionId);
    return session?.workspace_id ?? session?.space_id ?? null;
  });
  // an agent on another device names its files from its folder, too
  const remoteFolder = useRemoteFolder(spaceId);
  // The work folder goes first and the remote one fills in. Relative paths are completed with it,
  // so that one file named in two ways gets one key.
  const folder = useWorkFolder(spaceId, tabScopeKey ?? "") ?? remoteFolder;
  const { own, earlier } = useTurnArtifacts(sessionId, messageId, folder);
  // The message id is part of the key, so the cards of two turns open and close apart from each
  // other.
  const [isWhole, setWhole] = useKeptOpen(`artifacts:${messageId}`);
  const [isEarlierOpen, setEarlierOpen] = useKeptOpen(`artifacts-earlier:${messageId}`);
  // Has to come after the hooks, which React needs in the same order on each render.
  if (own.length === 0) return null;
  // Five results all show and nothing is hidden. With six, four show and the fold says that 2 more
  // are there.
  const hidden = own.length > MOST_SHOWN ? own.length - FIRST_SHOWN : 0;
  // Keys don't clash within a list: a turn's results come from a map by key, and the earlier ones
  // are filtered by key.
  const rows = (artifacts: readonly TurnArtifact[]) => (
    <ul>
      {artifacts.map((artifact) => (
        <ArtifactRow key={artifact.key} {...{ artifact, spaceId, folder, tabScopeKey }} />
      ))}
    </ul>
  );
  return (
    <div
      role="group"
      aria-labelledby={titleId}
      className="overflow-hidden rounded-card border border-line py-1"
    >
      <h2 id={titleId} className="px-3 py-1 text-xs font-semibold text-muted">
        {t("turnArtifacts.title", "产物")}
      </h2>
      {rows(isWhole || !hidden ? own : own.slice(0, FIRST_SHOWN))}
      {hidden > 0 && (
        <Fold isOpen={isWhole} onToggle={() => setWhole(!isWhole)}>
          {isWhole
            ? t("turnArtifacts.collapse", "收起")
            : t("turnArtifacts.showMoreFiles", "还有 {{count}} 个文件", { count: hidden })}
        </Fold>
      )}
      {earlier.length > 0 && (
        <>
          <Fold isOpen={isEarlierOpen} onToggle={() => setEarlierOpen(!isEarlierOpen)}>
            {t("turnArtifacts.otherArtifacts", "历史产物")}
            <span className="text-faint tabular-nums">{earlier.length}</span>
          </Fold>
          {isEarlierOpen && <div className="max-h-70 overflow-y-auto">{rows(earlier)}</div>}
        </>
      )}
    </div>
  );
}

/**
 * Holds no state of its own: the caller passes isOpen and changes it in onToggle. The chevron
 * points down when open and is turned by a quarter when closed.
 */
function Fold({
  isOpen,
  onToggle,
  children,
}: {
  isOpen: boolean;
  onToggle: () => void;
  children: ReactNode;
}) {
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="flex h-7 w-full items-center gap-2 px-3 text-sm text-muted -outline-offset-2 hover:bg-hover hover:text-foreground"
    >
      <ChevronDown
        size={14}
        aria-hidden
        className={cx(
          "mx-px shrink-0 transition-transform duration-(--motion-fast)",
          !isOpen && "-rotate-90",
        )}
      />
      {children}
    </button>
  );
}
