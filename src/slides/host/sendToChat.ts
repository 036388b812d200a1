import { SLIDE } from "#protocol/api/slide.ts";
import { withQuery } from "#protocol/api/path.ts";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer } from "#src/chat/runtime/composerState.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { tellAdded } from "#src/opening/injectContext.ts";
import { takeToChat } from "#src/opening/takeToChat.ts";
import { fetchApiFile } from "#src/services/apiFile.ts";
import { blobToBase64 } from "#src/services/base64.ts";
import i18n from "#src/services/i18n.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";

/** What somebody has selected on a page, for an agent. */
export interface PptSelectionReference {
  documentId: string;
  title: string;
  /** The number of the slide, from 0. */
  slideIndex: number;
  elementIds: readonly string[];
  /** The agent shall make a picture that takes their place. */
  intent?: "replace_with_image";
  /** The page as it was, with numbered frames around the elements. */
  visualPreview?: { dataUrl: string };
}

/** Points the agent to it with the next message, and begins that with an instruction if there is one. */
export async function referencePptSelectionToChat(
  selection: PptSelectionReference,
  { spaceId, tabScopeKey }: TabContext,
  instruction?: string,
): Promise<void> {
  const { documentId: id, title, elementIds } = selection;
  const scopeKey = takeToChat({ type: "kivslide", id, title }, tabScopeKey);
  if (!scopeKey) return;
  const refTo = (shown: PptSelectionReference): ComposerContextRef => ({
    // another selection stands beside this one
    id: `slide:${id}:${elementIds.join(",")}`,
    type: "slide",
    tabType: "kivslide",
    resourceId: id,
    ...(spaceId && { spaceId }),
    label: labelOf(shown),
    meta: { ppt_selection: shown },
  });
  const ref = refTo(selection);
  addContextRef(scopeKey, ref);
  // to be changed or sent; the menu that was open gives the keyboard back to the page first
  if (instruction)
    requestAnimationFrame(() => {
      chatActions().focusComposer(scopeSessionId(scopeKey));
      chatActions().writeBehind(scopeKey, instruction, "\n");
    });
  tellAdded(ref.label, { tabScopeKey, scopeKey });

  const dataUrl = await takeSnapshot(selection);
  if (!dataUrl) return;
  const complete = refTo({ ...selection, visualPreview: { dataUrl } });
  // whoever has sent it or taken it out meanwhile gets nothing new
  changeComposer(scopeKey, (content) => ({
    ...content,
    contextRefs: content.contextRefs.map((one) => (one.id === ref.id ? complete : one)),
  }));
}

function labelOf({ title, slideIndex, elementIds, intent, visualPreview }: PptSelectionReference): string {
  const label = i18n.t("kivslide:selection.label", "{{title}} · 第 {{page}} 页 · {{count}} 个元素", {
    title,
    page: slideIndex + 1,
    count: elementIds.length,
  });
  const additions = [
    intent && i18n.t("kivslide:selection.replacing", "AI 生图替换"),
    visualPreview && i18n.t("kivslide:selection.withPicture", "附标记截图"),
  ];
  return [label, ...additions].filter(Boolean).join(" · ");
}

/** The second is for pages full of photos, which weigh too much for a message. */
const WIDTHS = [800, 400];
const MAX_BYTES = 400_000;

/** Takes a picture for a reference; nothing where none can be had: the reference is worth its words alone. */
async function takeSnapshot({
  documentId,
  slideIndex,
  elementIds,
}: PptSelectionReference): Promise<string | undefined> {
  for (const width of WIDTHS) {
    const query = { page: `page-${slideIndex + 1}`, width, marks: elementIds.join(",") };
    const picture = await fetchApiFile(withQuery(SLIDE.PICTURE(documentId), query)).catch(() => undefined);
    if (!picture) return undefined;
    if (picture.blob.size <= MAX_BYTES) return `data:image/png;base64,${await blobToBase64(picture.blob)}`;
  }
  return undefined;
}
