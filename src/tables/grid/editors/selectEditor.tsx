/*
 * Turns the text typed into the cell into a filtered list of choices and stores what is picked
 * from it. The selection lives here while the editor is open; `OptionList` handles keys and
 * highlight and reports an id back to `choose`. A single choice ends the edit at once, while
 * several are written on one by one until the person is done.
 */
import { Check, Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import { Button } from "#src/ui/button.tsx";
import { choiceChipStyle } from "#src/ui/colors.ts";
import { toggled, withChosen } from "#src/tables/data/listValues.ts";
import type { EditSession, GridOverlaySource } from "../input/createGrid.ts";
import { type ListOption, OptionList } from "./optionList.tsx";

interface SelectEditorProps {
  grid: GridOverlaySource;
  session: EditSession;
}

/**
 * Stands for the option that adds a choice and is swapped for the query when chosen. The query is
 * trimmed, so it can never equal this id.
 */
const NEW_CHOICE = "\n";

/** The choices of a field, searched by what is typed. A new one comes with the cell that holds it, and goes with it. */
export function SelectEditor({ grid, session }: SelectEditorProps) {
  const { t } = useTranslation("table");
  const { editor } = session;
  // Read from the editor on the first render only; later changes come through `choose`. The hook
  // has to stand before the return below, as hooks must run on every render.
  const [selected, setSelected] = useState<readonly string[]>(editor.kind === "select" ? editor.value : []);
  if (editor.kind !== "select") return null;
  const { isMultiple, mayAddChoices } = editor;
  const choices = withChosen(editor.choices, selected);
  const query = session.text.trim();
  // Case is ignored and an empty query finds everything: "AP" finds both "Apple" and "Grape".
  const found = choices.filter(({ label }) => label.toLowerCase().includes(query.toLowerCase()));
  // Here case counts: with "Apple" present, "apple" finds it and is offered as new too.
  const isNew =
    mayAddChoices && query !== "" && !choices.some(({ value, label }) => label === query || value === query);

  // Passes `next` on directly, because `selected` changes only with the next render. An empty
  // selection is stored as null.
  const choose = (value: string) => {
    const next = toggled(selected, value, isMultiple);
    setSelected(next);
    const stored = next.length > 0 ? next : null;
    if (isMultiple) grid.editing.writeOn(stored);
    else grid.editing.finish("save", { value: stored });
  };

  const options: ListOption[] = found.map((choice) => ({
    id: choice.value,
    content: <Chip {...choice} />,
    isSelected: selected.includes(choice.value),
  }));
  // Comes last, so found choices go before it. When nothing is found it is the only option and
  // highlighted, and Enter adds it.
  if (isNew)
    options.push({
      id: NEW_CHOICE,
      content: (
        <>
          <Plus size={14} aria-hidden className="text-muted" />
          {t("select.newChoice", "新选项")}
          <Chip {...choicesNamed([query], choices)[0]!} />
        </>
      ),
      isSelected: false,
    });

  return (
    <OptionList
      grid={grid}
      options={options}
      query={query}
      label={t("select.search", "搜索选项")}
      emptyText={t("select.empty", "没有匹配的选项")}
      isMultiple={isMultiple}
      onChoose={(id) => choose(id === NEW_CHOICE ? query : id)}
      footer={isMultiple && <Done grid={grid} />}
    />
  );
}

function Chip(choice: { value: string; label: string; color?: string }) {
  return (
    <span className="truncate rounded-control px-1.5 text-sm leading-5" style={choiceChipStyle(choice)}>
      {choice.label}
    </span>
  );
}

/**
 * Needs no value, since each choice of a multiple selection was handed over by `writeOn` already.
 */
export function Done({ grid }: { grid: GridOverlaySource }) {
  const { t } = useTranslation("table");
  return (
    <Button size="small" variant="ghost" tabIndex={-1} onClick={() => grid.editing.finish("save")}>
      <Check size={14} aria-hidden />
      {t("select.done", "完成")}
    </Button>
  );
}
