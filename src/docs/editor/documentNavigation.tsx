import type { Editor } from "@tiptap/core";
import { type RefObject, use, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { PaneState } from "../blocks/paneState.ts";
import { FindBar } from "./find/findBar.tsx";
import { useFind } from "./find/useFind.ts";
import { DocOutlineNav } from "./navigation/docOutlineNav.tsx";
import { useHeadings } from "./navigation/headings.ts";
import { paneAction } from "./paneActions.ts";
import { TableHorizontalScrollbar } from "./tables/tableScrollbar.tsx";

export interface DocumentNavigationProps {
  editor: Editor;
  scrollerRef: RefObject<HTMLElement | null>;
}

/** What helps through a long text: outline, search and the bar of wide tables. It stands beside what scrolls. */
export function DocumentNavigation({ editor, scrollerRef }: DocumentNavigationProps) {
  const { t } = useTranslation("kivdoc");
  const { isVisible } = use(PaneState);
  const headings = useHeadings(editor);
  const find = useFind(editor, scrollerRef);
  const editorDomRef = useMemo(() => ({ current: editor.view.dom }), [editor]);
  return (
    <>
      <div className="pointer-events-none absolute inset-0 @container">
        {/* in a narrow pane the margin on the left belongs to the handles of blocks */}
        <div className="pointer-events-auto absolute top-8 left-4 z-(--layer-panel) @max-[896px]:top-16 @max-[896px]:right-4 @max-[896px]:left-auto">
          <DocOutlineNav headings={headings} scrollContainerRef={scrollerRef} editorDomRef={editorDomRef} />
        </div>
      </div>
      <FindBar {...find} t={t} />
      {/* it looks around all the time */}
      {isVisible && (
        <TableHorizontalScrollbar editorRootRef={editorDomRef} scrollContainerRef={scrollerRef} />
      )}
    </>
  );
}

/** Opens the search as Mod+F does, for whoever asks from elsewhere. */
export const openFindBar = (editor: Editor) => paneAction(editor, "find")?.();
