/*
 * Draws one row of a version history: a mark on a vertical line, a title that selects the version,
 * its time, and a second line saying who edited it. The row keeps no copy of the name or the pin;
 * it sends changes through onChange and shows whatever record it is handed next. Its own state is
 * the editing of the name, held by useInlineEdit: the pencil starts it, an input then stands in
 * place of title, time and buttons, and the new name leaves through the same onChange as a pin
 * does.
 */
import { Bot, Pencil, Pin, PinOff, Split, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { UpdateVersionRequest, VersionRecord } from "#protocol/api/version.ts";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { Input } from "#src/ui/input.tsx";
import { formatDay, formatMoment } from "#src/ui/times.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import type { VersionPanelLabels } from "../versionLabels.ts";
import { editorsOf, nameOfVersion } from "../versionNames.ts";
import { formatVersionRelativeTime } from "../versionTimes.ts";

interface VersionEntryProps {
  version: VersionRecord;
  /**
   * Tints the row and marks the title button with aria-current. A pin in an unselected row also
   * gets the surface colour behind it, so that the vertical line doesn't show through the icon.
   */
  isSelected: boolean;
  /** Whether the version is the first of its day: the line that joins them begins and ends there. */
  isFirst: boolean;
  /**
   * The counterpart at the lower end. In a middle row the line runs from edge to edge; in a first
   * row it starts lower, about level with the mark; a row that is both first and last has a line
   * of height 0, so nothing is seen.
   */
  isLast: boolean;
  onSelect: () => void;
  /**
   * Without it the row has no buttons for naming, unnaming or pinning, and the name field can't
   * open, because the pencil is what starts it. Time and badges then also stay put under the
   * pointer, as they have nothing to make room for.
   */
  onChange?: ((changes: UpdateVersionRequest) => Promise<void>) | undefined;
  labels: VersionPanelLabels;
}

/**
 * The title button spreads an invisible layer over the whole row with its after element, so a
 * press beside the text selects the version too. The time, the action buttons and the subtask mark
 * carry z-1 to lie above that layer and get the pointer themselves; a new control without it would
 * be covered. The relative on the row bounds the layer, which would otherwise stretch over some
 * positioned element further out.
 */
export function VersionEntry({
  version,
  isSelected,
  isFirst,
  isLast,
  onSelect,
  onChange,
  labels,
}: VersionEntryProps) {
  const { t, i18n } = useTranslation("collab");
  // Editing starts from name ?? "" and not from the title, so an unnamed version opens with an
  // empty field instead of offering its shown title as a name. The version's id is handed over
  // along with the text.
  const naming = useInlineEdit();
  // A null name means unnamed: the title isn't bold and the button that removes a name is absent.
  // That button sends { name: null } and the pin button sends only is_pinned, so a change holds
  // just the field it is about. Without expires_at the tooltip stops after the moment of creation.
  const { name, is_pinned: isPinned, created_at: at, expires_at: end, sub_tasks: subTasks } = version;
  const title = nameOfVersion(version);
  // Time and buttons share one grid cell, so the time turns transparent while the buttons show
  // instead of standing beside them. On the second line a draft has a hint in place of its
  // editors. The subtask mark tells a number only above one: 3 subtasks put "3" in place of
  // {count}, 1 gives the plain label, and 0 leaves the mark out.
  return (
    <div
      className={cx(
        "group/version relative grid grid-cols-[16px_minmax(0,1fr)_auto] gap-x-2 rounded-control px-2 py-1.5",
        isSelected ? "bg-selected" : "hover:bg-hover",
      )}
    >
      <span
        aria-hidden
        className={cx(
          "absolute left-[15px] w-px bg-line-strong",
          isFirst ? "top-4" : "top-0",
          isLast ? "h-0" : "bottom-0",
          !isFirst && isLast && "h-4",
        )}
      />
      {isPinned ? (
        <Pin
          size={14}
          aria-hidden
          className={cx("relative mt-[3px] justify-self-center text-muted", !isSelected && "bg-surface")}
        />
      ) : (
        <span
          aria-hidden
          className="relative mt-[7px] size-[7px] justify-self-center rounded-full bg-muted"
        />
      )}
      {naming.isActive ? (
        <Input
          {...naming.getInputProps((value) => onChange?.({ name: value }))}
          size="small"
          aria-label={labels.nameVersion}
          maxLength={255}
          boxClassName="relative z-1 col-span-2"
        />
      ) : (
        <>
          <span className="flex min-w-0 items-center gap-1.5">
            <button
              type="button"
              aria-current={isSelected || undefined}
              onClick={onSelect}
              className={cx(
                "min-w-0 truncate text-left outline-none after:absolute after:inset-0 after:rounded-control",
                "focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring",
                name !== null && "font-semibold",
              )}
            >
              {title}
            </button>
            {(version.is_current || version.is_draft) && (
              <span
                className={cx(
                  "flex gap-1.5",
                  // gives way to the buttons where both don't fit beside the name
                  onChange &&
                    "@max-[640px]:group-hover/version:hidden @max-[640px]:group-has-[[data-actions]_:focus-visible]/version:hidden",
                )}
              >
                {version.is_current && <Badge>{labels.current}</Badge>}
                {version.is_draft && <Badge tone="warning">{t("version.draft", "草稿")}</Badge>}
              </span>
            )}
          </span>
          <span className="grid items-center justify-items-end [&>*]:[grid-area:1/1]">
            <Tooltip
              content={
                <>
                  {formatMoment(at, i18n.language)}
                  {end && (
                    <>
                      <br />
                      {labels.expiresAt} {formatDay(end, i18n.language)}
                    </>
                  )}
                </>
              }
            >
              <time
                dateTime={at}
                className={cx(
                  "relative z-1 text-xs text-faint tabular-nums",
                  (version.is_current || version.is_draft) && "@max-[640px]:hidden",
                  onChange &&
                    "group-hover/version:opacity-0 group-has-[[data-actions]_:focus-visible]/version:opacity-0",
                )}
              >
                {formatVersionRelativeTime(at, i18n.language, labels)}
              </time>
            </Tooltip>
            {onChange && (
              <span
                data-actions=""
                // without width the tab key still reaches them, which shows them
                className="relative z-1 -my-0.5 flex not-group-hover/version:not-has-focus-visible:w-0 not-group-hover/version:not-has-focus-visible:overflow-hidden"
              >
                <IconButton
                  size="small"
                  label={labels.nameVersion}
                  onClick={() => naming.start(name ?? "", version.id)}
                >
                  <Pencil size={14} />
                </IconButton>
                {name !== null && (
                  <IconButton
                    size="small"
                    label={labels.unname}
                    onClick={() => void onChange({ name: null })}
                  >
                    <X size={14} />
                  </IconButton>
                )}
                <IconButton
                  size="small"
                  label={isPinned ? labels.unpin : labels.pin}
                  onClick={() => void onChange({ is_pinned: !isPinned })}
                >
                  {isPinned ? <PinOff size={14} /> : <Pin size={14} />}
                </IconButton>
              </span>
            )}
          </span>
        </>
      )}
      <span className="col-span-2 col-start-2 flex min-w-0 items-center gap-1.5 text-sm text-muted">
        {version.editor_type === "agent" && <Bot size={14} aria-hidden className="shrink-0" />}
        <span className="truncate">
          {version.is_draft ? t("version.draftHint", "没能放进正文的内容") : editorsOf(version, labels)}
        </span>
        {subTasks.length > 0 && (
          <Tooltip
            content={
              subTasks.length > 1
                ? labels.hasSubTasksWithCount.replace("{count}", String(subTasks.length))
                : labels.hasSubTasks
            }
          >
            <span className="relative z-1 flex shrink-0">
              <Split size={14} aria-label={labels.hasSubTasks} />
            </span>
          </Tooltip>
        )}
      </span>
    </div>
  );
}
