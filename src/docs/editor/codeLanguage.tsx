/*
 * Shows a chooser at the top right of the block of code that holds the start of the selection, and
 * writes the choice into that block's language attribute. The editor's state gives position and
 * language; a layout effect turns the position into a height within the column. Short names are
 * resolved for display only, so the document keeps its own spelling until somebody chooses.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { type RefObject, useLayoutEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ComboboxSelect } from "#src/ui/combobox.tsx";

/** The languages by the names that their grammars have, and those that people know. */
const LANGUAGES: Record<string, string> = {
  bash: "Bash",
  c: "C",
  cpp: "C++",
  csharp: "C#",
  css: "CSS",
  diff: "Diff",
  go: "Go",
  graphql: "GraphQL",
  xml: "HTML, XML",
  ini: "INI, TOML",
  java: "Java",
  javascript: "JavaScript",
  json: "JSON",
  kotlin: "Kotlin",
  lua: "Lua",
  makefile: "Makefile",
  markdown: "Markdown",
  objectivec: "Objective-C",
  perl: "Perl",
  php: "PHP",
  python: "Python",
  r: "R",
  ruby: "Ruby",
  rust: "Rust",
  scss: "SCSS",
  sql: "SQL",
  swift: "Swift",
  typescript: "TypeScript",
  yaml: "YAML",
};

/** Short names of languages, as Markdown has them. */
const ALIASES: Record<string, string> = {
  cs: "csharp",
  html: "xml",
  js: "javascript",
  jsx: "javascript",
  kt: "kotlin",
  md: "markdown",
  py: "python",
  rb: "ruby",
  rs: "rust",
  sh: "bash",
  shell: "bash",
  toml: "ini",
  ts: "typescript",
  tsx: "typescript",
  yml: "yaml",
};

/**
 * Stands for "no language" in the list, where each option needs a value. It is not written to the
 * document: choosing it stores null.
 */
const PLAIN = "plaintext";

interface CodeLanguageProps {
  editor: Editor;
  columnRef: RefObject<HTMLElement | null>;
}

/** Chooses the language of the code in which somebody writes, at the corner of its block. */
export function CodeLanguage({ editor, columnRef }: CodeLanguageProps) {
  const { t } = useTranslation("kivdoc");
  const [top, setTop] = useState(0);
  const block = useEditorState({
    editor,
    // Null outside of code, which hides the chooser. The position is that of the block itself and
    // not of the caret, so it stays the same while somebody writes in the block.
    selector: () => {
      const { $from } = editor.state.selection;
      const { type, attrs } = $from.parent;
      return type.name === "codeBlock"
        ? { position: $from.before(), language: String(attrs.language ?? "").toLowerCase() }
        : null;
    },
  });
  const position = block?.position;
  // Measured before the browser paints, so the chooser does not show at its old height first when
  // the caret goes to another block.
  useLayoutEffect(() => {
    const element = position === undefined ? null : editor.view.nodeDOM(position);
    const column = columnRef.current;
    if (element instanceof HTMLElement && column)
      setTop(element.getBoundingClientRect().top - column.getBoundingClientRect().top);
  }, [editor, columnRef, position]);
  if (!block) return null;
  // A block marked "ts" shows as TypeScript; a name that is in neither table stays as it is.
  const language = ALIASES[block.language] ?? block.language;
  // A language missing from the table gets an entry under its own name, put first, so that the
  // current value is among the options. An empty one needs none, as plain text stands for it.
  const known = LANGUAGES[language] || !language ? LANGUAGES : { [language]: language, ...LANGUAGES };
  return (
    <div className="absolute right-1 h-6" style={{ top: top + 4 }}>
      <ComboboxSelect
        size="small"
        variant="quiet"
        popoverAlign="end"
        aria-label={t("codeBlock.language", "代码语言")}
        searchPlaceholder={t("codeBlock.search", "搜索语言")}
        noResults={t("slashNoResults", "没有匹配的命令")}
        value={language || PLAIN}
        options={[
          { value: PLAIN, label: t("codeBlock.plain", "纯文本") },
          ...Object.entries(known).map(([value, label]) => ({ value, label })),
        ]}
        onSelect={(next) => {
          const { state, view } = editor;
          // The document may have changed since the list was drawn; if no code stands at that
          // position now, the choice is dropped.
          if (state.doc.nodeAt(block.position)?.type.name !== "codeBlock") return;
          // With null the block also loses its colours, since colorsOf gives none without a
          // language.
          view.dispatch(state.tr.setNodeAttribute(block.position, "language", next === PLAIN ? null : next));
          view.focus();
        }}
      />
    </div>
  );
}
