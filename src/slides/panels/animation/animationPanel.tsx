/*
 * Lists the animations of the current page and lets people add, change, reorder, remove and
 * preview them. The list comes from the deck's store on each render, and edits go back through
 * editInStep or the helpers in animationEdits, so the panel itself remembers only which entry is
 * open. Adding an animation, or changing its effect or duration, also plays it on the canvas.
 */
import { verticalListSortingStrategy } from "@dnd-kit/sortable";
import { Play, Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { getAnimationPresetGroups } from "#protocol/slides/animations.ts";
import type { AnimationType, SlideAnimation } from "#protocol/slides/model.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { loadAgain } from "#src/services/loadAgain.ts";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { DndOverlayContainer, DndProvider } from "#src/ui/sortable.tsx";
import { useDeck, useSelectionInPanels, useSlideEditorStore } from "../../store/deckScope.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { animateSelected, clicksOf, moveAnimation } from "./animationEdits.ts";
import { AnimationEntry } from "./animationEntry.tsx";
import { useEffectLabel } from "./useEffectLabel.ts";

/**
 * The order of the groups in the menu for adding.
 */
const TYPES = ["in", "attention", "out"] as const satisfies AnimationType[];

/** What moves on the page, in the order in which the show plays it. */
export function AnimationPanel() {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const effectLabel = useEffectLabel();
  const page = useSlideEditorStore((state) => state.currentPage());
  const selected = useSelectionInPanels();
  /** The effect whose settings show. */
  const [openId, setOpenId] = useState<string>();
  // Also covers the case without a current page, where the list is empty.
  const animations = page?.animations ?? [];
  // Runs parallel to animations: the number at an index belongs to the animation at that index.
  const clicks = clicksOf(animations);
  // Gives -1 for an unknown id. moveAnimation ignores negative places and the drag overlay draws
  // nothing for them, so a drag of an animation that has just been removed does no harm.
  const placeOf = (id: unknown) => animations.findIndex((each) => each.id === id);

  // The preview code is loaded on first use. Callers don't wait for it, so an edit is stored
  // before its preview starts.
  const preview = async (shown: readonly SlideAnimation[]) => {
    const { previewAnimations } = await loadAgain(() => import("./preview.ts"));
    previewAnimations(deck, shown);
  };
  // With several elements selected, each gets an animation and all of them are previewed together,
  // but only the first one's settings open.
  const add = (type: AnimationType, effect: string) => {
    const added = animateSelected(deck, type, effect);
    setOpenId(added[0]?.id);
    void preview(added);
  };
  // The changes are merged here once more for the preview, because the animation in hand is from
  // the last render and still has the old values.
  const update = (animation: SlideAnimation, changes: Partial<SlideAnimation>) => {
    editInStep(deck, (actions) => actions.updateAnimation(animation.id, changes));
    // A new trigger changes when the animation plays in relation to others, which playing it alone
    // wouldn't show.
    if (!changes.trigger) void preview([{ ...animation, ...changes }]);
  };
  // The id may stay in openId afterwards; it opens nothing as long as no entry has it.
  const remove = ({ id }: SlideAnimation) => editInStep(deck, (actions) => actions.removeAnimation(id));

  // Serves both the list and the copy under the pointer during a drag, so the two look alike.
  const entry = (animation: SlideAnimation, at: number) => {
    // Undefined once the element is deleted; the entry then shows a placeholder.
    const element = page?.elements.find(({ id }) => id === animation.elId);
    return (
      <AnimationEntry
        key={animation.id}
        id={animation.id}
        animation={animation}
        element={element}
        click={clicks[at]!}
        isSelected={selected.includes(animation.elId)}
        isOpen={openId === animation.id}
        onToggle={() => {
          // Opening one entry closes the one that was open, since there is room for a single id.
          setOpenId(openId === animation.id ? undefined : animation.id);
          // Happens on closing too, so each press leads to the element on the page.
          if (element) deck.store.getState().selectElement(element.id);
        }}
        onUpdate={(changes) => update(animation, changes)}
        onRemove={() => remove(animation)}
      />
    );
  };
  return (
    <div className="flex flex-col gap-2 px-3 pb-3">
      <div className="flex gap-2">
        <Menu>
          <MenuTrigger>
            <Button className="flex-1" icon={<Plus size={14} />} disabled={selected.length === 0}>
              {t("animation.add", "添加动画")}
            </Button>
          </MenuTrigger>
          <MenuContent>
            <MenuEntries
              entries={TYPES.map((type) => ({
                label: t(`animation.type.${type}`),
                entries: getAnimationPresetGroups(type).flatMap(({ groupKey, groupName, effects }) => [
                  { heading: t(`animation.group.${groupKey}` as "animation.group.fade", groupName) },
                  ...effects.map(({ name, label }) => ({
                    label: effectLabel(name, label),
                    onSelect: () => add(type, name),
                  })),
                ]),
              }))}
            />
          </MenuContent>
        </Menu>
        {animations.length > 0 && (
          <IconButton label={t("animation.preview", "预览")} onClick={() => void preview(animations)}>
            <Play size={14} />
          </IconButton>
        )}
      </div>
      {animations.length === 0 && (
        <p className="text-sm text-muted">
          {selected.length > 0
            ? t("animation.emptyWithSelection", "选中元素后，点击「+ 添加动画」为元素添加动画效果")
            : t("animation.empty", "选择一个元素，然后添加动画效果")}
        </p>
      )}
      <DndProvider
        onDragEnd={({ active, over }) => over && moveAnimation(deck, placeOf(active.id), placeOf(over.id))}
      >
        <div role="list" aria-label={t("animation.title", "动画")} className="-mx-1.5 flex flex-col gap-0.5">
          <DndOverlayContainer
            items={[...animations]}
            strategy={verticalListSortingStrategy}
            overlayRender={({ id }) => {
              // The overlay knows only the id, but the entry also needs the place to look up its
              // click number.
              const at = placeOf(id);
              return at < 0 ? null : (
                <div className="rounded-control bg-raised shadow-floating">{entry(animations[at]!, at)}</div>
              );
            }}
          >
            {animations.map(entry)}
          </DndOverlayContainer>
        </div>
      </DndProvider>
    </div>
  );
}
