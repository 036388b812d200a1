import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { isLinkTarget } from "#protocol/docs/addresses.ts";
import { openOutside } from "#src/ui/linkContext.ts";
import { paneAction } from "./paneActions.ts";

/** A press on a link places the caret; with Ctrl or ⌘, and where nobody can write, it opens. */
export const followsLinks = Extension.create({
  name: "followsLinks",
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            click(view, event) {
              const link = event.target instanceof Element ? event.target.closest("a[href]") : null;
              if (!link) return false;
              // the window itself never goes there
              event.preventDefault();
              if (view.editable && !event.ctrlKey && !event.metaKey) return false;
              const address = link.getAttribute("href")!;
              if (isLinkTarget(address)) (paneAction(editor, "openLink") ?? openOutside)(address);
              return true;
            },
          },
        },
      }),
    ];
  },
});
