/*
 * Puts together the Tiptap extensions for slide text, from a profile of what can be written and a
 * few switches. Blocks that StarterKit brings are turned off through its options, while links,
 * task lists and tables are extensions of their own that are added or left out. Unless Markdown is
 * disabled, a clipboard plugin cleans pasted HTML, reads plain text with signs of Markdown, and
 * writes copied content as bare words or as Markdown.
 */
import { Extension, type Extensions } from "@tiptap/core";
import { Code } from "@tiptap/extension-code";
import { Link } from "@tiptap/extension-link";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import { TableKit } from "@tiptap/extension-table";
import { DOMParser as NodeParser, DOMSerializer } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { StarterKit } from "@tiptap/starter-kit";
import { htmlToMarkdown } from "#protocol/docs/fromHtml.ts";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { countMarkdownSignals } from "#protocol/docs/paste.ts";
import { documentToHtml } from "#protocol/docs/toHtml.ts";
import { SLIDE_LINK_TARGETS } from "#protocol/slides/text.ts";
import { slideLooks } from "./looks.ts";
import { cleanPastedHtml } from "./pastedHtml.ts";
import { sanitizeSlideHtml } from "./sanitizeSlideHtml.ts";

/** What can be written. All of it, unless the caller takes something out. */
interface SlideRichTextProfile {
  heading: boolean;
  paragraph: boolean;
  bulletList: boolean;
  orderedList: boolean;
  blockquote: boolean;
  codeBlock: boolean;
  table: boolean;
  taskList: boolean;
  link: boolean;
}

export interface SlideRichTextOptions {
  /**
   * An entry left out stays on; one that is present but undefined overrides the default and counts
   * as off.
   */
  profile?: Partial<SlideRichTextProfile>;
  /** Whether undo is the caller's, and not the editor's. */
  disableHistory?: boolean;
  disableMarkdown?: boolean;
  enableLinkAutolink?: boolean;
  enableLinkOpenOnClick?: boolean;
}

const ALL: SlideRichTextProfile = {
  heading: true,
  paragraph: true,
  bulletList: true,
  orderedList: true,
  blockquote: true,
  codeBlock: true,
  table: true,
  taskList: true,
  link: true,
};

/** What the text of a deck is written with. */
export function buildSlideRichTextExtensions({
  profile,
  disableHistory = false,
  disableMarkdown = false,
  enableLinkAutolink = true,
  enableLinkOpenOnClick = false,
}: SlideRichTextOptions = {}): Extensions {
  const { link, taskList, table, ...blocks } = { ...ALL, ...profile };
  // Only what is off is passed on: a false heading gives [["heading", false]]. The names left in
  // the profile must therefore be StarterKit's own option names.
  const left = Object.entries(blocks).flatMap(([name, isWritten]) => (isWritten ? [] : [[name, false]]));
  return [
    StarterKit.configure({
      ...(Object.fromEntries(left) as Record<string, false>),
      ...(disableHistory && { undoRedo: false }),
      // an empty line below would make the box taller
      trailingNode: false,
      link: false,
      code: false,
    }),
    // code may be bold, too
    Code.extend({ excludes: "" }),
    ...slideLooks,
    ...(disableMarkdown ? [] : [markdownClipboard]),
    ...(taskList
      ? [
          TaskList.configure({ HTMLAttributes: { class: "task-list" } }),
          SlideTaskItem.configure({ nested: true }),
        ]
      : []),
    ...(table ? [TableKit.configure({ table: { resizable: false } })] : []),
    ...(link
      ? [
          Link.configure({
            autolink: enableLinkAutolink,
            openOnClick: enableLinkOpenOnClick,
            // The same pattern decides in sanitizeSlideHtml, so both accept the same targets,
            // though that one trims the address first.
            isAllowedUri: (address) => SLIDE_LINK_TARGETS.test(address),
            HTMLAttributes: { rel: "noopener noreferrer nofollow", target: "_blank" },
          }),
        ]
      : []),
  ];
}

const SlideTaskItem = TaskItem.extend({
  addAttributes() {
    return {
      ...this.parent?.(),
      todoId: {
        default: null,
        parseHTML: (element: HTMLElement) => element.getAttribute("data-todo-id"),
        renderHTML: ({ todoId }: Record<string, unknown>) => (todoId ? { "data-todo-id": todoId } : {}),
      },
    };
  },
});

/** Text that is written as Markdown becomes what it means, and what is copied as plain text is Markdown again. */
const markdownClipboard = Extension.create({
  name: "slideMarkdown",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        transformPastedHTML: cleanPastedHtml,
        // null leaves it to the editor; Shift asks for the plain text
        clipboardTextParser: (text, $context, isPlain, view) => {
          // In a code block, asterisks and dashes are content, so nothing is read into them.
          if (isPlain || $context.parent.type.spec.code || countMarkdownSignals(text) === 0)
            return null as never;
          // Going through cleaned HTML holds Markdown to the same tags as other text, and parsing
          // with this editor's schema fits it to the blocks that its profile has.
          const html = sanitizeSlideHtml(documentToHtml(markdownToDocument(text)));
          const { body } = new DOMParser().parseFromString(html, "text/html");
          return NodeParser.fromSchema(view.state.schema).parseSlice(body);
        },
        clipboardTextSerializer: ({ content }, { state }) => {
          // some words of one paragraph are those words, however they look
          let only = content;
          // Goes down through single wrappers. Words inside one list item pass the list and the
          // item and stop at the paragraph, which is copied plain. Two selected items stop at two
          // children, so the whole slice becomes Markdown.
          while (only.childCount === 1 && !only.firstChild!.isTextblock) only = only.firstChild!.content;
          if (only.childCount === 1) return only.textBetween(0, only.size, "\n", "\n");
          const holder = document.createElement("div");
          holder.append(DOMSerializer.fromSchema(state.schema).serializeFragment(content));
          return htmlToMarkdown(holder.innerHTML);
        },
      },
    }),
  ],
});
