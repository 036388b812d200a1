/*
 * Draws one line of the list of layers: the arrow of a group, the name or the field for renaming
 * it, and the buttons for hiding and locking. It holds no state; what it shows comes from its
 * props, and what is done to it goes out through callbacks. Its owner therefore decides whether
 * the line is selected, open or being renamed, and the line changes when new props arrive.
 */
import { ChevronRight, Eye, EyeOff, Lock, LockOpen } from "lucide-react";
import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { typedKey } from "#src/ui/ime.ts";

export interface LayerLineProps {
  id: string;
  label: string;
  icon: ReactNode;
  isMember: boolean;
  isSelected: boolean;
  /**
   * Gives the name's button its place in the tab order; with false it can still be focused by
   * script, which may find it by data-layer.
   */
  isTabStop: boolean;
  isHidden: boolean;
  isLocked: boolean;
  /** Whether the layer's name is being written. */
  isNamed: boolean;
  /** Whether the members of a group show. */
  isOpen: boolean | undefined;
  /**
   * Draws a mark at the upper or lower edge, for the place where a dragged layer would land;
   * undefined draws none.
   */
  dropSide: "above" | "below" | undefined;
  /**
   * Spread onto the line, but left out while the name is written, so that dragging across the
   * field selects text and doesn't move the layer.
   */
  drag: ComponentProps<"div"> | undefined;
  onToggleOpen: () => void;
  /**
   * Gets the event itself, so that its modifier keys can be read. A double click calls this twice
   * before onStartRename.
   */
  onSelect: (event: MouseEvent) => void;
  onStartRename: () => void;
  /**
   * Called when the field loses focus, with the text as it stands: not trimmed, perhaps empty or
   * unchanged. No onEndRename follows, so whoever handles this has to end the renaming too.
   */
  onRename: (name: string) => void;
  onEndRename: () => void;
  onToggleVisibility: () => void;
  onToggleLock: () => void;
  onContextMenu: (event: MouseEvent) => void;
}

/** A layer, with signs that stay while it is hidden or locked. */
export function LayerLine(line: LayerLineProps) {
  const { t } = useTranslation("kivslide");
  // For isOpen, undefined and false differ: undefined means a layer without an arrow, false a
  // group that is closed. Hence the explicit comparison below.
  const { label, isSelected, isHidden, isLocked, isOpen } = line;
  return (
    <div
      {...(line.isNamed ? undefined : line.drag)}
      className={cx(
        "group/layer relative flex h-7 items-center rounded-control pr-1",
        isSelected ? "bg-selected" : "hover:bg-hover",
        line.isMember && "pl-4",
      )}
      onContextMenu={line.onContextMenu}
    >
      {isOpen !== undefined && (
        <button
          type="button"
          tabIndex={-1}
          aria-label={label}
          aria-expanded={isOpen}
          className="flex size-4 shrink-0 items-center justify-center text-muted"
          onClick={line.onToggleOpen}
        >
          <ChevronRight size={12} className={cx("transition-transform", isOpen && "rotate-90")} />
        </button>
      )}
      {line.isNamed ? (
        <input
          ref={focusAll}
          defaultValue={label}
          maxLength={200}
          aria-label={label}
          className="ml-1.5 h-6 min-w-0 flex-1 rounded-control border border-line-strong bg-control px-1"
          onBlur={({ target }) => line.onRename(target.value)}
          onKeyDown={(event) => {
            const key = typedKey(event);
            // Enter only takes the focus away and leaves the rest to onBlur; calling onRename here
            // as well would report the name twice.
            if (key === "Enter") event.currentTarget.blur();
            // Hands out no text, as the field keeps it to itself and the owner knows only the
            // former label.
            if (key === "Escape") line.onEndRename();
          }}
        />
      ) : (
        <button
          type="button"
          data-layer={line.id}
          tabIndex={line.isTabStop ? 0 : -1}
          aria-pressed={isSelected}
          className={cx(
            "flex h-full min-w-0 flex-1 items-center gap-2 rounded-control pl-1.5 text-left",
            isHidden && "text-faint",
          )}
          onClick={line.onSelect}
          onDoubleClick={line.onStartRename}
        >
          <span className="flex shrink-0 text-muted">{line.icon}</span>
          <span className="truncate">{label}</span>
        </button>
      )}
      <SignButton
        label={isHidden ? t("contextMenu.show", "显示") : t("contextMenu.hide", "隐藏")}
        stays={isHidden}
        onClick={line.onToggleVisibility}
      >
        {isHidden ? <EyeOff size={14} /> : <Eye size={14} />}
      </SignButton>
      <SignButton
        label={isLocked ? t("contextMenu.unlock", "解锁") : t("contextMenu.lock", "锁定")}
        stays={isLocked}
        onClick={line.onToggleLock}
      >
        {isLocked ? <Lock size={14} /> : <LockOpen size={14} />}
      </SignButton>
      {line.dropSide && (
        <span
          className={cx(
            "absolute inset-x-0 h-0.5 rounded-full bg-mark",
            line.dropSide === "above" ? "-top-px" : "-bottom-px",
          )}
        />
      )}
    </div>
  );
}

/**
 * One function for all renders: an inline ref would be called again at each of them and select the
 * text, so that the next key would replace it. On unmounting it gets null.
 */
const focusAll = (field: HTMLInputElement | null) => field?.select();

/**
 * The other props, the icon among them, are spread first, so type, label and class can't be
 * replaced by the caller. A sign that doesn't stay is transparent but keeps its room, so names
 * don't shift on hovering, and the keyboard can still reach it: focus anywhere in the line makes
 * it visible.
 */
function SignButton({ label, stays, ...rest }: { label: string; stays: boolean } & ComponentProps<"button">) {
  return (
    <button
      {...rest}
      type="button"
      aria-label={label}
      title={label}
      className={cx(
        "flex size-5 shrink-0 items-center justify-center rounded-control text-muted hover:text-foreground",
        !stays && "opacity-0 group-focus-within/layer:opacity-100 group-hover/layer:opacity-100",
      )}
    />
  );
}
