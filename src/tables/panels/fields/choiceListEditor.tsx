/*
 * Edits the choices of a field as a list of rows that can be typed in, coloured, dragged, added
 * and removed. It keeps no copy of the list: each change builds a new array and hands it to
 * onChange, and the rows show it once the parent passes it back. Rows are identified by their
 * index throughout, for dragging, for React's keys and for the keyboard focus. Focus is therefore
 * moved a frame after a change, when the new rows can be there.
 */
import { verticalListSortingStrategy } from "@dnd-kit/sortable";
import { Plus, X } from "lucide-react";
import { type KeyboardEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FieldChoice } from "#protocol/tables/model.ts";
import { labelled } from "#src/services/phrases.ts";
import { CHOICE_PALETTE, choicesNamed } from "#protocol/tables/choiceColors.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { choiceChipStyle } from "#src/ui/colors.ts";
import { typedKey } from "#src/ui/ime.ts";
import { Input } from "#src/ui/input.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { DndOverlayContainer, DndProvider } from "#src/ui/sortable.tsx";
import { SortableRuleRow } from "#src/ui/sortableRuleRow.tsx";
import { moved } from "../query/ruleList.tsx";

export interface ChoiceListEditorProps {
  choices: readonly FieldChoice[];
  /**
   * Gets the whole new list each time. The array in choices is never changed in place, so the
   * parent has to store what it gets here for an edit to show.
   */
  onChange: (choices: FieldChoice[]) => void;
  /** How many fields of the table have some before this one. */
  fieldsBefore: number;
  /** The name in place of "Choices". */
  label?: string;
}

/** What a field offers to choose from, in the order in which it does. */
export function ChoiceListEditor({ choices, onChange, fieldsBefore, label }: ChoiceListEditorProps) {
  const { t } = useTranslation("field");
  const list = useRef<HTMLDivElement>(null);
  const heading = label ?? t("editFieldDialog.choicesLabel", "选项");
  // Looks the inputs up in the document by their order, in the next frame, because an added row
  // isn't rendered yet when this is called. An index without an input does nothing.
  const focus = (index: number) =>
    requestAnimationFrame(() =>
      list.current?.querySelectorAll<HTMLInputElement>("input[data-choice]")[index]?.focus(),
    );

  const add = () => {
    // Also reached with Enter, so the limit is checked here and not at the button.
    if (choices.length >= TABLE_LIMITS.choices) return;
    onChange([...choices, ...choicesNamed([""], choices, fieldsBefore)]);
    // This is still the list before the addition, so its length is the index of the new row: with
    // three choices, the new one is at index 3.
    focus(choices.length);
  };
  const remove = (index: number) => onChange(choices.toSpliced(index, 1));
  const press = (event: KeyboardEvent<HTMLInputElement>, index: number) => {
    const key = typedKey(event);
    if (key === "Enter") {
      // the form isn't complete yet
      event.preventDefault();
      // The new choice goes to the end of the list, whichever row the key was pressed in.
      add();
    } else if (key === "Backspace" && !choices[index]!.value && choices.length > 1) {
      event.preventDefault();
      // Backspace in an empty choice removes it and goes to the one before: from index 2 to index
      // 1. From index 0 it stays at 0, where the former second choice now is. The last remaining
      // choice can't be removed, neither here nor with its button.
      remove(index);
      focus(Math.max(0, index - 1));
    }
  };

  return (
    <div role="group" aria-label={heading} className="flex flex-col gap-1">
      <span className="text-sm font-semibold">{heading}</span>
      <DndProvider
        onDragEnd={({ active, over }) => {
          // The ids are indices written as strings, hence the conversion back to numbers. Dropped
          // outside the rows, or on its own place, a choice changes nothing.
          if (over && active.id !== over.id) onChange(moved(choices, Number(active.id), Number(over.id)));
        }}
      >
        <div ref={list} className="flex max-h-60 flex-col gap-1 overflow-y-auto py-px pr-px">
          <DndOverlayContainer
            items={choices.map((_, index) => String(index))}
            strategy={verticalListSortingStrategy}
            overlayRender={({ id }) => (
              <span className="block h-7 truncate rounded-control border border-line bg-raised px-2 leading-7">
                {choices[Number(id)]?.label}
              </span>
            )}
          >
            {choices.map((choice, index) => {
              // Names the row for its drag handle, colour and removal. A choice without any text
              // goes by its position, so the third is "#3".
              const name = choice.label || choice.value || `#${index + 1}`;
              return (
                <SortableRuleRow
                  key={index}
                  id={String(index)}
                  name={name}
                  canDrag={choices.length > 1}
                  hideDelete
                  className="group/choice gap-1.5"
                >
                  <ChoiceColour
                    choice={choice}
                    name={name}
                    onChange={(color) => onChange(choices.with(index, { ...choice, color }))}
                  />
                  <Input
                    data-choice
                    boxClassName="flex-1"
                    aria-label={t("contextMenu.optionPlaceholder", "选项 {{index}}", { index: index + 1 })}
                    placeholder={t("editFieldDialog.choicePlaceholder", "输入选项名称")}
                    value={choice.label}
                    onChange={({ target }) => {
                      const text = target.value.replaceAll(/[\r\n]+/g, "");
                      // Value and label are set to the same text, so a choice whose two differed
                      // has them equal after its first edit. The rest of it, such as its colour,
                      // is kept. The row's key is its index, so typing doesn't remount the input
                      // and lose the focus.
                      onChange(choices.with(index, { ...choice, value: text, label: text }));
                    }}
                    onKeyDown={(event) => press(event, index)}
                  />
                  {choices.length > 1 && (
                    <IconButton
                      size="small"
                      label={labelled(name, t("editFieldDialog.removeChoice", "移除选项"))}
                      className="opacity-0 group-focus-within/choice:opacity-100 group-hover/choice:opacity-100"
                      onClick={() => remove(index)}
                    >
                      <X size={14} />
                    </IconButton>
                  )}
                </SortableRuleRow>
              );
            })}
          </DndOverlayContainer>
        </div>
      </DndProvider>
      <Button variant="quiet" icon={<Plus size={14} />} className="self-start" onClick={add}>
        {t("editFieldDialog.addChoice", "添加选项")}
      </Button>
    </div>
  );
}

interface ChoiceColourProps {
  choice: FieldChoice;
  name: string;
  onChange: (color: string) => void;
}

/**
 * A round button in the choice's colour that opens the palette. Picking a colour hands it to the
 * row, which puts it into a new list, and closes the popover.
 */
function ChoiceColour({ choice, name, onChange }: ChoiceColourProps) {
  const { t } = useTranslation("field");
  const label = t("editFieldDialog.choiceColor", "「{{label}}」的颜色", { label: name });
  return (
    <Popover>
      <PopoverTrigger>
        <button
          type="button"
          aria-label={label}
          title={label}
          className="size-4 shrink-0 rounded-full border border-line-strong"
          style={{ backgroundColor: choiceChipStyle(choice).backgroundColor }}
        />
      </PopoverTrigger>
      <PopoverContent
        role="listbox"
        aria-label={t("editFieldDialog.choiceColorPalette", "选择颜色")}
        className="grid w-auto grid-cols-6 gap-1.5 p-2"
      >
        {CHOICE_PALETTE.map((color) => {
          // Only the choice's own colour is put in upper case, so this relies on the palette being
          // written in upper case. A choice without a colour, or with one outside the palette,
          // marks none.
          const isChosen = choice.color?.toUpperCase() === color;
          return (
            <PopoverClose key={color}>
              <button
                type="button"
                role="option"
                aria-selected={isChosen}
                aria-label={color}
                className="flex size-6 items-center justify-center rounded-control text-xs"
                style={choiceChipStyle({ color })}
                onClick={() => onChange(color)}
              >
                {isChosen ? "✓" : "A"}
              </button>
            </PopoverClose>
          );
        })}
      </PopoverContent>
    </Popover>
  );
}
