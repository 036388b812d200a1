import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { Compartment, EditorState } from "@codemirror/state";
import { drawSelection, EditorView, keymap, lineNumbers } from "@codemirror/view";
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { isProse, loadLanguage } from "./editor/languages.ts";
import { phrases } from "./editor/phrases.ts";
import { withReadOnlyOptions } from "./editor/textView.tsx";
import { codeColors, editorTheme } from "./editor/theme.ts";

export interface CodeFieldProps {
  /** The name of the file to which the text belongs: its ending gives the colours. Another one begins anew. */
  name: string;
  text: string;
  /** Called when the text changes; without it, it is only there to be read. */
  onChange?: ((text: string) => void) | undefined;
  /** Saves the text, with Mod+S. */
  onSave?: (() => void) | undefined;
}

/** A text in the look of the code editor that lies in no file of this computer. It fills its box. */
export default function CodeField({ name, text, onChange, onSave }: CodeFieldProps) {
  const box = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView>(null);
  const tell = useEffectEvent((next: string) => onChange?.(next));
  const save = useEffectEvent(() => {
    onSave?.();
    return onSave !== undefined;
  });
  const begin = useEffectEvent((parent: HTMLElement) => {
    const language = resolveCodeLanguage(name);
    return new EditorView({
      parent,
      state: EditorState.create({
        doc: text,
        extensions: [
          editorTheme,
          phrases(),
          colors.of([]),
          codeColors(language),
          EditorView.contentAttributes.of({ "aria-label": name }),
          onChange ? history() : withReadOnlyOptions(),
          drawSelection(),
          lineNumbers(),
          isProse(language) ? EditorView.lineWrapping : [],
          keymap.of([{ key: "Mod-s", run: () => save() }, ...historyKeymap, ...defaultKeymap, indentWithTab]),
          EditorView.updateListener.of(({ docChanged, state }) => docChanged && tell(state.doc.toString())),
        ],
      }),
    });
  });

  useLayoutEffect(() => {
    const created = begin(box.current!);
    view.current = created;
    void loadLanguage(name).then((support) => {
      if (support && view.current === created) created.dispatch({ effects: colors.reconfigure(support) });
    });
    return () => {
      created.destroy();
      view.current = null;
    };
  }, [name]);
  // what somebody else has put in its place
  useEffect(() => {
    const { state } = view.current!;
    if (state.doc.toString() !== text)
      view.current!.dispatch({ changes: { from: 0, to: state.doc.length, insert: text } });
  }, [text]);
  return <div ref={box} className="h-full min-h-0 overflow-hidden" />;
}

const colors = new Compartment();
