/*
 * Draws the card of a task that one person hands on to another, and beneath it a foldable list of
 * what goes along. The message's card supplies the id, title and version for the continuation
 * card, while the materials are fetched separately by the same id when first unfolded. The
 * conversation's id is passed down to the rows, which need it to open what they point to.
 */
import { useQuery } from "@tanstack/react-query";
import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { SESSION_CONTINUATION } from "#protocol/api/sessionShare.ts";
import { text } from "#src/bridge/values.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { SessionContinuationCard } from "#src/chat/sessions/continuationCard.tsx";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { CardViewProps } from "../list/cards/cardViews.ts";
import { HandoffReferenceRow } from "./handoffReferenceRow.tsx";

/** A task that one of the two hands on to the other, with what belongs to it. */
export function ContinuationCardView({ card, message }: CardViewProps) {
  // cards of earlier versions name the same record otherwise
  const id = text(card["object_id"]) ?? text(card["handoff_id"]) ?? "";
  // The title falls back to the card's goal, and a missing or unreadable version counts as 0.
  return (
    <SessionContinuationCard
      continuationId={id}
      title={text(card["title"]) ?? text(card["goal"])}
      version={Number(card["version"]) || 0}
    >
      <Materials id={id} conversationId={message.conversation_id} />
    </SessionContinuationCard>
  );
}

/** The materials of a task that was handed over. They are read once somebody wants to see them. */
function Materials({ id, conversationId }: { id: string; conversationId: string }) {
  const { t } = useTranslation(["kivchat", "context"]);
  const [isOpen, setOpen] = useState(false);
  // The version of the record as the store holds it, undefined until its detail is there. As part
  // of the query key, a new version makes an open list read its materials again instead of showing
  // the old ones.
  const version = useSessionShareStore((state) => state.sessionContinuations[id]?.detail?.version);
  // Disabled until unfolded, so a conversation full of such cards causes no requests. A disabled
  // query without data also counts as pending, which is why the spinner below tests isOpen as
  // well. With retry off, a failure shows at once and leaves the next try to the person.
  const { data, isPending, isError, refetch } = useQuery({
    queryKey: ["session-continuation-materials", id, version],
    queryFn: () => apiService.call(SESSION_CONTINUATION.CONTINUATION(id)),
    enabled: isOpen,
    retry: false,
  });
  return (
    <div>
      <Button
        variant="quiet"
        size="small"
        aria-expanded={isOpen}
        icon={isOpen ? <ChevronDown size={16} /> : <ChevronRight size={16} />}
        onClick={() => setOpen(!isOpen)}
        // in one column with the card's other signs
        className="-ml-2 gap-2"
      >
        {t("context:sharedWorkbench.materials", "任务资料")}
      </Button>
      {isOpen && isPending && <Spinner size={14} className="m-1" />}
      {isOpen && isError && (
        <LoadFailure
          title={t("context:sharedWorkbench.loadFailed", "资料加载失败，请重试")}
          onRetry={refetch}
        />
      )}
      {isOpen &&
        data?.references.map((reference, place) => (
          <HandoffReferenceRow
            key={place}
            reference={reference}
            conversationId={conversationId}
            revoked={data.status === "withdrawn"}
            initiatorName={data.owner_display_name}
          />
        ))}
    </div>
  );
}
