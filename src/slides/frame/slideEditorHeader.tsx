import type { ReactNode } from "react";
import { PresentButton, type StartShow } from "./presentButton.tsx";
import { PresentationTitle } from "./presentationTitle.tsx";

export interface SlideEditorHeaderProps {
  /** The host's own. */
  actions?: ReactNode;
  onStartShow?: StartShow;
  canEdit: boolean;
}

/** What the deck is called, how its edits are doing, and what can be done with it as a whole. */
export function SlideEditorHeader({ actions, onStartShow, canEdit }: SlideEditorHeaderProps) {
  return (
    <header className="@container/bar flex h-10 shrink-0 items-center gap-2 pr-2 pl-3 select-none">
      <PresentationTitle canEdit={canEdit} />
      <span className="flex-1" />
      {actions}
      {onStartShow && <PresentButton onStartShow={onStartShow} />}
    </header>
  );
}
