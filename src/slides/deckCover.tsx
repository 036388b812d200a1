import { useQuery } from "@tanstack/react-query";
import { type ReactNode, useRef } from "react";
import { SLIDE } from "#protocol/api/slide.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { toLocalFileUrl } from "#src/files/localFileUrl.ts";
import { apiService } from "#src/services/api.ts";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "./elements/assets.ts";
import { SlidePageView } from "./elements/slidePageView.tsx";
import { themeFontVariables } from "./fonts/deckFonts.ts";

interface DeckCoverProps {
  id: string;
  /** When the deck was changed last: whoever changes a deck changes its cover. */
  updatedAt: string;
  /** Shows for a deck that has no page, or can't be read. */
  fallback: ReactNode;
}

/** The first page of a deck; it fills its place. */
export default function DeckCover({ id, updatedAt, fallback }: DeckCoverProps) {
  const box = useRef<HTMLDivElement>(null);
  const { width, height } = useElementSize(box);
  const { data: deck, isError } = useQuery({
    queryKey: ["deck-cover", id, updatedAt],
    queryFn: async () => {
      const project = await apiService.call(SLIDE.DETAIL(id));
      // the others would only take memory
      const { pages, ...rest } = projectToPresentation({ ...project, pages: project.pages?.slice(0, 1) }, id);
      return { ...rest, page: pages[0], fonts: themeFontVariables(project.theme_fonts) };
    },
    // no tile is empty while it is read anew
    placeholderData: (before) => before,
    staleTime: Infinity,
    retry: false,
  });
  if (isError || (deck && !deck.page)) return fallback;
  return (
    <div ref={box} className="relative size-full overflow-hidden dark:brightness-88" style={deck?.fonts}>
      {deck?.page && width > 0 && (
        <SlideAssets value={addressOf}>
          <SlidePageView
            page={deck.page}
            theme={deck.theme}
            canvasWidth={deck.canvasWidth}
            canvasHeight={deck.canvasHeight}
            scale={Math.max(width / deck.canvasWidth, height / deck.canvasHeight)}
          />
        </SlideAssets>
      )}
    </div>
  );
}

const addressOf: AssetAddress = (src) =>
  src.startsWith(STORED_ASSET) ? toLocalFileUrl(src) || undefined : dataAddress(src);
