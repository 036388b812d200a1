import { useEffect, useMemo, useState } from "react";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "./elements/assets.ts";
import { SlidePageView } from "./elements/slidePageView.tsx";

/**
 * All pages of a deck below each other, at their own size. `data-state` of the root tells when they are drawn ("ready") or
 * can't be ("failed").
 */
export function DrawingPage({ ticket }: { ticket: string }) {
  const [project, setProject] = useState<SlideProject>();
  useEffect(() => {
    const root = document.documentElement;
    readDeck(ticket).then(setProject, () => (root.dataset["state"] = "failed"));
  }, [ticket]);
  useEffect(() => {
    if (project) document.documentElement.dataset["state"] = "ready";
  }, [project]);

  const presentation = useMemo(() => project && projectToPresentation(project), [project]);
  if (!project || !presentation) return null;
  const { pages, ...deck } = presentation;
  const addressOf: AssetAddress = (src) =>
    src.startsWith(STORED_ASSET) ? project.assets[src.slice(STORED_ASSET.length)]?.url : dataAddress(src);
  return (
    <SlideAssets value={addressOf}>
      {pages.map((page) => (
        <SlidePageView key={page.id} page={page} {...deck} mode="print" />
      ))}
    </SlideAssets>
  );
}

/** The backend that gave the page answers; there is no host here. */
async function readDeck(ticket: string): Promise<SlideProject> {
  const response = await fetch(`/api${SLIDE.DRAWING(ticket)}`);
  const { data } = (await response.json()) as ApiEnvelope<SlideProject>;
  if (!response.ok || !data) throw new Error(`The deck can't be read: ${response.status}`);
  return data;
}
