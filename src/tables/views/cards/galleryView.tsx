/*
 * Draws a view's records as a virtual list whose items are lines of cards, not single cards. The
 * measured width and the view's card size give the number of columns, and from it follow the
 * lines, the range of records to ask for and each card's index. Rows are kept outside React, so a
 * subscription redraws the gallery when they change. The first card in sight is remembered across
 * a change of columns, because the list is then built anew.
 */
import { type UIEvent, useEffect, useReducer, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useRecord, useShownView, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { openNewRecord } from "#src/tables/records/openRecord.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import type { ViewBodyProps } from "../pane/viewBody.tsx";
import { galleryColumnCount } from "./galleryColumns.ts";
import { RecordCard } from "./recordCard.tsx";
import { type CardScene, useCardScene } from "./useCardScene.ts";
import { ViewFrame } from "./viewFrame.tsx";

/** Records as cards side by side, in the order of the view. */
export function GalleryView(props: ViewBodyProps) {
  const isRead = useSurface(({ status }) => status === "ready");
  const scene = useCardScene();
  return (
    <ViewFrame {...props} isRead={isRead && scene !== undefined}>
      {scene && <Gallery scene={scene} />}
    </ViewFrame>
  );
}

function Gallery({ scene }: { scene: CardScene }) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const { rows } = surface;
  const mayAdd = useTable(({ rights }) => rights.records);
  // Passed on unchecked: `galleryColumnCount` treats whatever it does not know as medium.
  const size = useShownView()?.config["card_size"];
  const box = useRef<HTMLDivElement>(null);
  const { width } = useElementSize(box);
  // The count itself is never read; raising it just forces a render, in which `rows` is read
  // afresh.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => rows.subscribe(redraw), [rows]);

  // Depends on the measured width, and no list is drawn until that is above 0.
  const columns = galleryColumnCount(width, size);
  const { count } = rows;
  const list = useRef<VirtualListHandle>(null);
  /** The first card in sight, which stays there when more or fewer stand side by side. */
  const firstInSight = useRef(0);
  // Listens in the capture phase, since scroll events do not bubble from the list's scroller up to
  // this box. The line in sight is the first drawn one whose bottom edge lies below the scroller's
  // top.
  const noteSight = ({ target }: UIEvent<HTMLElement>) => {
    const scroller = target as HTMLElement;
    const { top } = scroller.getBoundingClientRect();
    const drawn = [...scroller.querySelectorAll<HTMLElement>("[data-index]")];
    const line = Number(drawn.find((row) => row.getBoundingClientRect().bottom > top)?.dataset["index"] ?? 0);
    if (Math.floor(firstInSight.current / columns) !== line) firstInSight.current = line * columns;
  };
  // The list has `columns` as its key, so a new number mounts a fresh one, which has to be
  // scrolled to the line that now holds the remembered card.
  useEffect(() => {
    if (firstInSight.current > 0) list.current?.scrollTo(Math.floor(firstInSight.current / columns), "start");
  }, [columns]);
  // Rounded up for a last line that is not full: seven records in three columns make three lines,
  // the last with one card.
  const lines = Array.from({ length: Math.ceil(count / columns) }, (_, line) => line);
  return (
    <div ref={box} className="flex min-h-0 flex-1 flex-col" onScrollCapture={noteSight}>
      {count === 0 && (
        <EmptyState
          className="m-auto"
          icon="list"
          title={t("view:gallery.empty", "没有记录")}
          action={
            mayAdd && (
              <Button onClick={() => openNewRecord(surface)}>{t("toolbar.addRecord", "添加记录")}</Button>
            )
          }
        />
      )}
      {count > 0 && width > 0 && (
        <VirtualList
          key={columns}
          listRef={list}
          items={lines}
          keyOf={String}
          rowHeight={scene.layout.cover ? 320 : 200}
          wholeUpTo={0}
          overscan={2}
          className="flex-1 px-3 pt-1"
          onSight={(first, last) => rows.want(first * columns, (last + 1) * columns - 1)}
        >
          {(line) => (
            <div
              className="grid gap-3 pb-3"
              style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
            >
              {Array.from({ length: Math.min(columns, count - line * columns) }, (_, place) => {
                // Has no id for a record that is not loaded yet; a placeholder then holds its
                // place in the grid.
                const id = rows.idAt(line * columns + place);
                return id ? (
                  <GalleryCard key={id} recordId={id} scene={scene} />
                ) : (
                  // on its way
                  <div key={place} className="min-h-28 rounded-card border border-line bg-sunken" />
                );
              })}
            </div>
          )}
        </VirtualList>
      )}
    </div>
  );
}

/**
 * A component of its own so that each card can call `useRecord`, which a loop could not do.
 * Without a record, an empty element keeps the later cards from moving up.
 */
function GalleryCard({ recordId, scene }: { recordId: string; scene: CardScene }) {
  const record = useRecord(recordId);
  return record ? (
    <RecordCard
      record={record}
      scene={scene}
      coverClassName="aspect-video"
      className="hover:border-line-strong"
    />
  ) : (
    <div />
  );
}
