import { Extension } from "@tiptap/core";
import { yCursorPlugin } from "@tiptap/y-tiptap";
import type { CollabProvider } from "#src/realtime/collabProvider.ts";

type People = Pick<CollabProvider, "getPeers" | "subscribeAwareness" | "setAwarenessField">;

/** Shows where the others are, and them where this person is. */
export const carets = (people: People) =>
  Extension.create({
    name: "carets",
    addProseMirrorPlugins() {
      const awareness = awarenessOf(people, () => this.editor.view.composing);
      return [yCursorPlugin(awareness as never, { cursorBuilder: renderCollaborationCursor })];
    },
  });

/** How long carets that waited for somebody's word to be complete take to move again. */
const AFTER_COMPOSITION_MS = 100;

/** The presence of people, as far as the plug-in asks for it. Behind it, connections come and go. */
function awarenessOf(people: People, isComposing: () => boolean) {
  let own: Record<string, unknown> = {};
  const listening = new Map<unknown, () => void>();
  return {
    getLocalState: () => own,
    setLocalStateField(field: string, value: unknown) {
      own = { ...own, [field]: value };
      people.setAwarenessField(field, value);
    },
    getStates: () =>
      new Map(people.getPeers().map(({ clientId, user, cursor }) => [clientId, { user, cursor }])),
    on(_event: string, listener: () => void) {
      let waiting: ReturnType<typeof setTimeout> | undefined;
      const tell = () => {
        clearTimeout(waiting);
        // a caret drawn within a word that an input method puts together would break it
        if (isComposing()) waiting = setTimeout(tell, AFTER_COMPOSITION_MS);
        else listener();
      };
      const end = people.subscribeAwareness(tell);
      listening.set(listener, () => {
        clearTimeout(waiting);
        end();
      });
    },
    off(_event: string, listener: () => void) {
      listening.get(listener)?.();
      listening.delete(listener);
    },
  };
}

/** Somebody else's caret, with their name at it. */
function renderCollaborationCursor({ name, color }: { name?: unknown; color?: unknown }): HTMLElement {
  const shownColor = filled(color) ?? "#1E88E5";
  const caret = document.createElement("span");
  caret.className = "kivdoc-collaboration-cursor__caret";
  caret.style.borderColor = caret.style.color = shownColor;
  const label = document.createElement("span");
  label.className = "kivdoc-collaboration-cursor__label";
  label.style.backgroundColor = shownColor;
  label.textContent = filled(name) ?? "User";
  caret.append(label);
  return caret;
}

const filled = (value: unknown) => (typeof value === "string" && value.trim() ? value : undefined);
