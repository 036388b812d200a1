import { Fragment, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { ViewType } from "#protocol/tables/model.ts";
import { useShownView } from "#src/tables/data/scope.tsx";
import { GridView } from "#src/tables/grid/gridView.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { FlashcardView } from "../flashcards/flashcardView.tsx";

export interface ViewBodyProps {
  /** The person works here: its keys undo and search in this table. */
  isPaneActive: boolean;
  /** To which a link led. */
  recordId?: string | undefined;
  /** In a document, whose block has the view's bar in its own line. */
  isEmbedded?: boolean;
}

/** How each type of view is drawn, below its table's bar. People make views only of these types. */
const BODIES: Partial<Record<ViewType, (props: ViewBodyProps) => ReactNode>> = {
  grid: (props) => <GridView {...props} />,
  flashcard: () => <FlashcardView />,
};

export const drawnViewTypes = (): ViewType[] => Object.keys(BODIES) as ViewType[];

/** The view that its surface shows. */
export function ViewBody(props: ViewBodyProps) {
  const { t } = useTranslation("table");
  const view = useShownView();
  const draw = view && BODIES[view.view_type];
  if (draw) return <Fragment key={view.id}>{draw(props)}</Fragment>;
  return <EmptyState className="m-auto" icon="list" title={t("pane.otherView", "此处只能显示表格视图")} />;
}
