import { type ComponentType, Fragment } from "react";
import type { ViewType } from "#protocol/tables/model.ts";
import { useShownView, useTable } from "#src/tables/data/scope.tsx";
import { GridViewHost } from "#src/tables/grid/gridViewHost.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { MissingSettingState } from "./missingSettingState.tsx";
import { missingSetting } from "./viewSettings.ts";

export interface ViewBodyProps {
  /** Whether the person works here: its keys undo and search in this table. */
  isPaneActive: boolean;
  /** The record to which a link led. */
  recordId?: string | undefined;
  /** Another value each time that a link leads to the view. */
  openedAt?: string | undefined;
  /** Whether the view is in a document, whose block has the view's bar in its own line. */
  isEmbedded?: boolean;
}

/** How each type of view is drawn, below its table's bar. */
const BODIES: Record<ViewType, ComponentType<ViewBodyProps>> = {
  grid: GridViewHost,
  kanban: late(async () => ({ default: (await import("../board/boardView.tsx")).KanbanView })),
  calendar: late(async () => ({ default: (await import("../calendar/calendarView.tsx")).CalendarView })),
  gallery: late(async () => ({ default: (await import("../cards/galleryView.tsx")).GalleryView })),
  form: late(async () => ({ default: (await import("../form/formView.tsx")).FormView })),
  flashcard: late(async () => ({ default: (await import("../flashcards/flashcardView.tsx")).FlashcardView })),
};

/** The view that its surface shows. */
export function ViewBody(props: ViewBodyProps) {
  const view = useShownView();
  const fields = useTable((state) => state.fields);
  if (!view) return null;
  const missing = missingSetting(view, fields);
  if (missing?.kind === "field") return <MissingSettingState view={view} setting={missing} />;
  const Body = BODIES[view.view_type];
  return (
    <Fragment key={view.id}>
      <LateParts fallback={<Spinner size={20} late className="m-auto text-muted" />}>
        <Body {...props} />
      </LateParts>
    </Fragment>
  );
}
