/*
 * Draws one row of the animation list: a drag handle, a button with the click number, the
 * element's name and the effect, and a delete button. It keeps no state of its own; whether it is
 * open or selected comes from the caller, and presses and changes go back through callbacks. While
 * open, it adds the settings row below and hands it the same trigger and effect texts that the
 * summary uses.
 */
import { GripVertical, X } from "lucide-react";
import type { KeyboardEvent } from "react";
import { useTranslation } from "react-i18next";
import { getAnimationPresetGroups } from "#protocol/slides/animations.ts";
import type { SlideAnimation, SlideElement } from "#protocol/slides/model.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { SortableItem } from "#src/ui/sortable.tsx";
import { useLayerLook } from "../../frame/sidebar/useLayerLook.tsx";
import { AnimationOptionRow, type AnimationOptionRowProps } from "./animationOptionRow.tsx";
import { useEffectLabel } from "./useEffectLabel.ts";

/**
 * The type of onUpdate is taken from the settings row, since the entry passes that callback on
 * untouched.
 */
interface AnimationEntryProps extends Pick<AnimationOptionRowProps, "onUpdate"> {
  /** The id by which the list knows what is dragged. */
  id: string;
  animation: SlideAnimation;
  /** The element that moves; nothing when somebody has deleted it. */
  element: SlideElement | undefined;
  /** The click at which the animation plays. */
  click: number;
  /** Whether the animation's element is selected. */
  isSelected: boolean;
  /**
   * The caller decides this, so it can keep one entry open at a time.
   */
  isOpen: boolean;
  onToggle: () => void;
  /**
   * Called by the delete button and by the Delete and Backspace keys.
   */
  onRemove: () => void;
}

/** What is animated and how. A press selects it and opens its settings. */
export function AnimationEntry({ id, animation, element, ...entry }: AnimationEntryProps) {
  const { t } = useTranslation("kivslide");
  const kit = useKitTexts();
  const effectLabel = useEffectLabel();
  const look = useLayerLook();
  // An animation can outlast its element. The row then shows a placeholder text without an icon,
  // and can still be opened or removed.
  const { label, icon } = element
    ? look(element)
    : { label: t("animation.elementDeleted", "(已删除)"), icon: null };
  // Used twice: for the summary line and, through triggerLabels, for the choices in the settings.
  const triggers = {
    click: t("animation.trigger.click", "点击"),
    meantime: t("animation.trigger.meantime", "同时"),
    auto: t("animation.trigger.auto", "之后"),
  };
  const { type, effect, trigger } = animation;
  // The preset supplies the fallback text for the effect's name. An effect that is not among the
  // presets of its type gives undefined, and the summary then shows only the dot and the trigger.
  const preset = getAnimationPresetGroups(type)
    .flatMap(({ effects }) => effects)
    .find(({ name }) => name === effect);
  // Bound to the summary button alone, so these keys do nothing here while the focus is on the
  // drag handle or in the settings.
  const removeByKey = (event: KeyboardEvent) => {
    // Other keys pass through untouched, so Enter and Space still press the button.
    if (event.key !== "Delete" && event.key !== "Backspace") return;
    // on the page, the same key deletes the element
    event.preventDefault();
    // Without this, handlers further up would get the key as well, and the element could go along
    // with its animation.
    event.stopPropagation();
    entry.onRemove();
  };
  // The drag listeners sit on the handle and not on the whole row, so a press on the summary opens
  // the entry instead of starting a drag. The ref on the outer box lets the whole row move along.
  return (
    <SortableItem id={id}>
      {({ setNodeRef, setActivatorNodeRef, attributes, listeners, style, isDragging }) => (
        <div
          ref={setNodeRef}
          role="listitem"
          style={style}
          className={cx(
            "group/animation rounded-control",
            entry.isSelected ? "bg-selected" : "hover:bg-hover",
            isDragging && "opacity-50",
          )}
        >
          <div className="flex items-center pr-1">
            <button
              type="button"
              ref={setActivatorNodeRef}
              {...attributes}
              {...listeners}
              aria-label={kit("sortable.drag")}
              className="flex h-7 w-4 shrink-0 cursor-grab touch-none items-center justify-center rounded-control text-faint hover:text-foreground active:cursor-grabbing"
            >
              <GripVertical size={14} aria-hidden />
            </button>
            <button
              type="button"
              aria-expanded={entry.isOpen}
              className="flex min-w-0 flex-1 items-center gap-2 rounded-control py-1.5 text-left"
              onClick={entry.onToggle}
              onKeyDown={removeByKey}
            >
              <span className="w-4 shrink-0 text-center text-xs text-muted tabular-nums">{entry.click}</span>
              <span className="min-w-0 flex-1">
                <span className="flex items-center gap-1.5">
                  <span className="flex shrink-0 text-muted">{icon}</span>
                  <span className="truncate">{label}</span>
                </span>
                <span className="block truncate text-sm text-muted">
                  {preset && effectLabel(preset.name, preset.label)} · {triggers[trigger]}
                </span>
              </span>
            </button>
            <IconButton
              size="small"
              label={t("animation.delete", "删除动画")}
              className="opacity-0 group-focus-within/animation:opacity-100 group-hover/animation:opacity-100"
              onClick={entry.onRemove}
            >
              <X size={14} />
            </IconButton>
          </div>
          {entry.isOpen && (
            <AnimationOptionRow
              anim={animation}
              onUpdate={entry.onUpdate}
              triggerLabels={triggers}
              resolveEffectLabel={effectLabel}
              effectLabel={t("animation.effectLabel", "效果")}
              triggerLabel={t("animation.triggerLabel", "触发")}
              durationLabel={t("animation.duration", "时长")}
            />
          )}
        </div>
      )}
    </SortableItem>
  );
}
