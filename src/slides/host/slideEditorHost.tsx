import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { SLIDE } from "#protocol/api/slide.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SlideCanvas } from "../canvas/slideCanvas.tsx";
import { createDeck } from "../store/deck.ts";
import { DeckScope, markDeckUsed } from "../store/deckScope.tsx";

export interface SlideEditorHostProps {
  projectId: string;
  isPaneActive?: boolean;
}

/** A deck in a tab. */
export function SlideEditorHost({ projectId, isPaneActive = false }: SlideEditorHostProps) {
  const { t } = useTranslation("kivslide");
  const [deck] = useState(createDeck);
  const project = useQuery({
    queryKey: ["slides", projectId],
    queryFn: () => apiService.call(SLIDE.DETAIL(projectId)),
  });
  useEffect(() => {
    if (project.data) deck.store.getState().setPresentation(projectToPresentation(project.data));
  }, [deck, project.data]);
  useEffect(() => {
    if (isPaneActive) markDeckUsed(deck);
  }, [deck, isPaneActive]);

  if (project.isPending) return <Spinner size={20} late className="m-auto text-muted" />;
  if (project.isError)
    return (
      <EmptyState
        className="m-auto"
        icon="file"
        title={failureText(project.error, t("host.error.loadFailedRetry"))}
        action={<Button onClick={() => void project.refetch()}>{t("common:retry")}</Button>}
      />
    );
  return (
    <DeckScope deck={deck}>
      <SlideCanvas />
    </DeckScope>
  );
}
