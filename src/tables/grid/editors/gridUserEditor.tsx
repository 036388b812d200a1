/*
 * Lists the members who match the text typed in the grid and writes the chosen ids to the cell.
 * The search text comes from the session, the selection is kept here. With several members allowed
 * each choice is written while the edit goes on; with a single one the first choice saves and ends
 * it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { MemberAvatar } from "#src/ui/avatar.tsx";
import { toggled } from "#src/tables/data/listValues.ts";
import type { EditSession, GridOverlaySource } from "../input/createGrid.ts";
import { OptionList } from "./optionList.tsx";
import { Done } from "./selectEditor.tsx";

interface GridUserEditorProps {
  grid: GridOverlaySource;
  session: EditSession;
}

/** The members who can stand in a cell, searched by name and address. */
export function GridUserEditor({ grid, session }: GridUserEditorProps) {
  const { t } = useTranslation("table");
  const { editor } = session;
  // The editor's value only seeds the selection; from then on the local list is what choices are
  // added to and taken from.
  const [selected, setSelected] = useState<readonly string[]>(editor.kind === "user" ? editor.value : []);
  if (editor.kind !== "user") return null;
  const { members, isMultiple } = editor;
  const query = session.text.trim().toLowerCase();
  // An empty query is contained in every name, so the whole list shows before anything is typed. A
  // member without an email is still found by name.
  const found = members.filter(({ name, email }) =>
    [name, email].some((text) => text?.toLowerCase().includes(query)),
  );

  const choose = (id: string) => {
    const next = toggled(selected, id, isMultiple);
    setSelected(next);
    // A cell without members is stored as null, not as an empty list.
    const stored = next.length > 0 ? next : null;
    if (isMultiple) grid.editing.writeOn(stored);
    else grid.editing.finish("save", { value: stored });
  };

  return (
    <OptionList
      grid={grid}
      query={query}
      options={found.map((member) => ({
        id: member.id,
        isSelected: selected.includes(member.id),
        content: (
          <>
            <MemberAvatar user={member} size="sm" decorative />
            <span className="truncate">{member.name}</span>
            {member.email && <span className="truncate text-sm text-faint">{member.email}</span>}
          </>
        ),
      }))}
      label={t("members.search", "搜索成员")}
      emptyText={t("members.empty", "无匹配成员")}
      isMultiple={isMultiple}
      onChoose={choose}
      footer={isMultiple && <Done grid={grid} />}
    />
  );
}
