import { Extension, type Extensions, Node } from "@tiptap/core";
import { Selection } from "@tiptap/extensions";
import { Plugin } from "@tiptap/pm/state";
import type { NodeName } from "#protocol/docs/nodes.ts";
import { takesDrops } from "../blocks/drops.ts";
import { blockViews } from "../blocks/views.ts";
import { commentMarks } from "../comments/commentMarks.ts";
import { staysInPlace } from "./staysInPlace.ts";
import { writesBelow } from "./belowText.ts";
import { givesBlockIds } from "./blockIds.ts";
import { codeBlocks } from "./code.ts";
import { Find } from "./find/findPlugin.ts";
import { marksRevealed } from "./find/revealed.ts";
import { documentKeys } from "./keys.ts";
import { followsLinks } from "./links.ts";
import { pastes } from "./paste/pastes.ts";
import { showsHint } from "./placeholder.ts";
import { documentNodes } from "./schema.ts";
import { SlashCommands } from "./slash/slashPlugin.ts";
import { leavesTables } from "./tables/leaving.ts";

/** All that makes an editor of a document, but for the connection with the others who write in it. */
export function documentExtensions(): Extensions {
  return [
    ...documentNodes().map(withView),
    documentKeys,
    givesBlockIds,
    // before links, which open where nobody can write
    commentMarks,
    codeBlocks,
    leavesTables,
    pastes,
    takesDrops,
    SlashCommands,
    Find,
    marksRevealed,
    staysInPlace,
    followsLinks,
    showsHint,
    writesBelow,
    // while the keyboard is in a menu
    Selection.configure({ className: "kivdoc-selection" }),
    looks,
  ];
}

function withView<Entry>(extension: Entry): Entry | Node {
  if (!(extension instanceof Node)) return extension;
  const addNodeView = blockViews[extension.name as NodeName];
  return addNodeView ? extension.extend({ addNodeView }) : extension;
}

const looks = Extension.create({
  name: "kivdocLooks",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        attributes: {
          class: "kivdoc-text",
          role: "textbox",
          "aria-multiline": "true",
          // for the keys that work without writing
          tabindex: "0",
          // rather than the title, where the keyboard comes into the pane
          "data-work": "",
        },
      },
    }),
  ],
});
