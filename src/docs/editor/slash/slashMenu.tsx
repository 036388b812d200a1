import { type Editor, posToDOMRect } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { type RefObject, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { describe } from "#src/ui/describe.ts";
import { Suggestions, type SuggestionField } from "#src/ui/suggestions.tsx";
import { usePaneActions } from "../paneActions.ts";
import { findSlashItems, SLASH_ITEMS } from "./slashItems.ts";
import { slashKey } from "./slashPlugin.ts";

export interface SlashMenuProps {
  editor: Editor;
  columnRef: RefObject<HTMLElement | null>;
}

const LONGEST_MISS = 8;

/** Offers after "/" in the text what could stand there. */
export function SlashMenu({ editor, columnRef }: SlashMenuProps) {
  const { t } = useTranslation("kivdoc");
  const readKey = useRef<SuggestionField["readKey"]>(undefined);
  const open = useEditorState({
    editor,
    selector: () => (editor.isEditable ? (slashKey.getState(editor.state) ?? null) : null),
  });
  const offered = SLASH_ITEMS.filter(({ isOffered }) => isOffered?.(editor) ?? true);
  const items = open ? findSlashItems(offered, open.query, ({ nameKey }) => t(nameKey)) : [];
  // whoever writes on after an unknown word means a text that begins with this sign
  const isOther = items.length === 0 && (open?.query.length ?? 0) > LONGEST_MISS;
  const close = () => editor.view.dispatch(editor.state.tr.setMeta(slashKey, "close"));
  const pick = (id: string) => {
    if (!open) return;
    const { head } = editor.state.selection;
    editor.view.dispatch(editor.state.tr.delete(open.from, head));
    SLASH_ITEMS.find((item) => item.id === id)?.run(editor);
  };
  usePaneActions(editor, {
    readMenuKey: open && !isOther ? (event) => readKey.current?.(event) ?? false : undefined,
  });
  if (!open || isOther) return null;
  const { height, ...corner } = placeOf(editor, open.from, columnRef);
  return (
    // the list opens at what is in it
    <div className="pointer-events-none absolute w-0" style={corner}>
      <Suggestions
        label={t("slash.label", "插入")}
        side="bottom"
        entries={items.map(({ id, nameKey, icon: Icon }) => ({
          id,
          label: t(nameKey),
          icon: <Icon size={16} className="text-muted" />,
        }))}
        emptyText={t("slashNoResults", "没有匹配的命令")}
        onPick={pick}
        onDismiss={close}
      >
        {(list) => {
          readKey.current = list.readKey;
          return <Caret field={editor.view.dom} wiring={list.wiring} height={height} />;
        }}
      </Suggestions>
    </div>
  );
}

interface CaretProps {
  field: HTMLElement;
  wiring: SuggestionField["wiring"];
  height: number;
}

/** Holds the list at the caret, and ties it to the text, which is the field that has the keyboard. */
function Caret({ field, wiring, height }: CaretProps) {
  useEffect(() => describe(field, wiring));
  return <span aria-hidden className="block" style={{ height }} />;
}

/** Where the sign stands, from the corner of the column. */
function placeOf({ view }: Editor, from: number, columnRef: RefObject<HTMLElement | null>) {
  const column = columnRef.current?.getBoundingClientRect();
  const { left, top, height } = posToDOMRect(view, from, from);
  return { left: left - (column?.left ?? 0), top: top - (column?.top ?? 0), height };
}
