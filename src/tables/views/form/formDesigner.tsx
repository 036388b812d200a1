/*
 * Lets fields be dragged between the sidebar and the form, and within the form. The start of a
 * drag records what is carried, each move over a target updates where it would land, and the drop
 * works out the new order and hands the complete list of ids to setFields. The order itself lives
 * in the controller; only the drag is local state. findPlace decides which target counts, so the
 * indexes here rely on its putting a field before the list around it.
 */
import { DragOverlay, type DragEndEvent, type DragOverEvent, useDroppable } from "@dnd-kit/core";
import { SortableContext, verticalListSortingStrategy } from "@dnd-kit/sortable";
import { type ReactNode, useState } from "react";
import { createPortal } from "react-dom";
import type { TableField } from "#protocol/tables/model.ts";
import { cx } from "#src/ui/className.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { useOverlayContainer } from "#src/ui/overlayContainer.tsx";
import { DndProvider, SortableItem } from "#src/ui/sortable.tsx";
import { FormCanvas } from "./formCanvas.tsx";
import { FormDesignerFieldCard } from "./formDesignerFieldCard.tsx";
import { FormFieldSidebar } from "./formFieldSidebar.tsx";
import { CANVAS, findPlace, SIDEBAR } from "./findPlace.ts";
import type { FormViewController } from "./useFormView.ts";

/**
 * What is being dragged, kept from the start of the drag until its drop or cancel. The overlay
 * under the pointer and the insertion line are both drawn from it.
 */
interface Carried {
  field: TableField;
  fromSidebar: boolean;
  /** The index of the form's field before which one from the sidebar would go. */
  index: number | null;
}

/** Chooses what a form asks for, in which order and in which words. */
export function FormDesigner({ form }: { form: FormViewController }) {
  const { onForm, hiddenFields: hidden, unavailableFields: unavailable, setFields, addFields } = form;
  // The saved order of the form. Indexes of targets are positions in this list, with the carried
  // field still in it.
  const ids = onForm.map(({ id }) => id);
  const [carried, setCarried] = useState<Carried | null>(null);
  const container = useOverlayContainer();
  // setFields takes the whole list that is to remain, so hiding a field means sending all the
  // others.
  const hide = (field: TableField) => void setFields(ids.filter((id) => id !== field.id));

  // Turns the target into a position. With fields a, b, c, being over b gives 1 and over the
  // canvas itself gives 3, the end. The sidebar, or no target, isn't among the ids and gives null.
  const indexAt = ({ over }: Pick<DragOverEvent, "over">) => {
    if (over?.id === CANVAS) return ids.length;
    const index = ids.indexOf(String(over?.id));
    return index < 0 ? null : index;
  };
  const drop = (event: DragEndEvent) => {
    // This clears the state for the next render; the carried read below is still the one of this
    // render.
    setCarried(null);
    if (!carried) return;
    const { field, fromSidebar } = carried;
    const index = indexAt(event);
    if (index === null) {
      // Only a field that was on the form can be hidden by a drop on the sidebar, and the primary
      // one stays. A drop on no target changes nothing.
      if (!fromSidebar && event.over?.id === SIDEBAR && !field.is_primary) hide(field);
      return;
    }
    // The field is taken out before it is put in, so it can't appear twice. With a, b, c, dropping
    // a on c gives b, c and then b, c, a; dropping c on a gives c, a, b. A new x dropped on b
    // gives a, x, b, c.
    const others = ids.filter((id) => id !== field.id);
    // An index past the end is clamped: a dropped on the canvas has index 3 in a list of two, and
    // goes last.
    const next = others.toSpliced(index, 0, field.id);
    // A field put back where it was causes no save.
    if (next.join() !== ids.join()) void setFields(next);
  };

  return (
    <DndProvider
      collisionDetection={findPlace}
      onDragStart={({ active }) => {
        const given = active.data.current as { field?: TableField; fromSidebar?: boolean } | undefined;
        // A field from the sidebar isn't in onForm, so it travels in the drag's data; a card of
        // the form is found by its id.
        const field = given?.field ?? onForm.find(({ id }) => id === active.id);
        if (!field) return;
        setCarried({ field, fromSidebar: given?.fromSidebar === true, index: null });
        // the toolkit tells nobody of a drag that was over before the page could draw it
        addEventListener("pointerup", () => setTimeout(() => setCarried(null)), { once: true });
      }}
      onDragOver={(event) => setCarried((now) => now && { ...now, index: indexAt(event) })}
      onDragEnd={drop}
      onDragCancel={() => setCarried(null)}
    >
      <div className="flex min-h-0 flex-1 @max-[640px]/form:flex-col">
        <FormFieldSidebar
          {...{ onForm, hiddenFields: hidden, unavailableFields: unavailable }}
          onAddAll={() => void addFields(hidden.map(({ id }) => id))}
          onRemoveAll={() => void setFields(onForm.flatMap(({ id, is_primary }) => (is_primary ? [id] : [])))}
          onAddField={(id) => void addFields([id])}
          isDragging={carried !== null && !carried.fromSidebar}
        />
        <FormCanvas form={form}>
          <Fields>
            <SortableContext items={ids} strategy={verticalListSortingStrategy}>
              {onForm.map((field, index) => (
                <SortableItem key={field.id} id={field.id}>
                  {({ setNodeRef, setActivatorNodeRef, style, attributes, listeners, isDragging }) => (
                    <div
                      ref={setNodeRef}
                      style={style}
                      className={cx("relative", isDragging && "opacity-40")}
                    >
                      {carried?.fromSidebar && carried.index === index && <Line />}
                      <FormDesignerFieldCard
                        field={field}
                        form={form}
                        onHide={() => hide(field)}
                        handle={{ ref: setActivatorNodeRef, ...attributes, ...listeners }}
                      />
                    </div>
                  )}
                </SortableItem>
              ))}
              {carried?.fromSidebar && carried.index === ids.length && (
                <div className="relative h-0">
                  <Line />
                </div>
              )}
            </SortableContext>
          </Fields>
        </FormCanvas>
      </div>
      {createPortal(
        <DragOverlay dropAnimation={null} className="pointer-events-none cursor-grabbing">
          {carried && (
            <span className="inline-flex h-9 max-w-80 items-center gap-2 rounded-card border border-line bg-raised px-3 shadow-floating">
              <FieldTypeIcon type={carried.field.field_type} size={16} className="text-muted" />
              <span className="truncate font-semibold">{carried.field.name}</span>
            </span>
          )}
        </DragOverlay>,
        container ?? document.body,
      )}
    </DndProvider>
  );
}

/**
 * A component of its own because useDroppable must run below the drag provider, which FormDesigner
 * itself renders.
 */
function Fields({ children }: { children: ReactNode }) {
  // The whole list is a target under the CANVAS id, so a form without any fields can still take
  // one.
  const { setNodeRef } = useDroppable({ id: CANVAS, data: { isContainer: true } });
  return (
    <div ref={setNodeRef} className="flex flex-col gap-3 pb-3">
      {children}
    </div>
  );
}

/** The line where a carried field would go; the cards stay where they are. */
const Line = () => <span aria-hidden className="absolute inset-x-0 -top-[7px] h-0.5 rounded-full bg-mark" />;
