import { Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { Dialog, DialogContent, DialogTitle } from "#src/ui/dialog.tsx";
import { Keys } from "#src/ui/keys.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { preloadable } from "#src/ui/preloadable.tsx";
import { PALETTE_COMMAND, usePaletteStore } from "./paletteStore.ts";

export const Palette = preloadable(() => import("./palette.tsx"));

/**
 * The search of the whole window: what is open, what people and agents said and made, and what can be done. Stands there
 * from its first opening on, so that it can also fade away.
 */
export function PaletteHost() {
  const { t } = useTranslation("sidebar");
  const { isOpen, setOpen } = usePaletteStore();
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (isOpen && !wasOpen) setWasOpen(true);
  return (
    wasOpen && (
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent
          aria-describedby={undefined}
          closeClassName="hidden"
          className="top-1.5 max-h-[min(640px,calc(100%-1rem))] max-w-160 gap-0 overflow-hidden p-0"
        >
          <DialogTitle className="sr-only">{t("search.open", "搜索任务、文件和设置")}</DialogTitle>
          <LateParts fallback={<FirstWords />}>
            <Palette />
          </LateParts>
        </DialogContent>
      </Dialog>
    )
  );
}

/**
 * Takes the first letters into the search: else the words of somebody who types at once would land in what is behind
 * the dialog.
 */
function FirstWords() {
  const { t } = useTranslation("sidebar");
  const value = usePaletteStore(({ firstWords }) => firstWords);
  return (
    <div className="flex h-11 shrink-0 items-center gap-2 px-3">
      <Search size={16} aria-hidden className="shrink-0 text-muted" />
      <input
        aria-label={t("search.open", "搜索任务、文件和设置")}
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={({ target }) => usePaletteStore.setState({ firstWords: target.value })}
        className="h-full min-w-0 flex-1 bg-transparent outline-none"
      />
    </div>
  );
}

const KEYS = "Mod+K";

/** The field in the middle of the window's bar, where the search opens. */
export function SearchField() {
  const { t } = useTranslation("sidebar");
  const { isOpen, setOpen } = usePaletteStore();
  const label = t("search.open", "搜索任务、文件和设置");
  useShortcut({
    id: PALETTE_COMMAND,
    keys: KEYS,
    ofWindow: true,
    label: () => label,
    run: () => setOpen(!isOpen),
    evenInDialogs: isOpen,
  });
  return (
    <button
      type="button"
      aria-haspopup="dialog"
      onClick={() => setOpen(true)}
      className="flex h-7 min-w-0 items-center gap-2 rounded-control bg-hover px-2 text-left text-muted hover:bg-selected"
    >
      <Search size={14} aria-hidden className="shrink-0" />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className="text-xs text-faint">
        <Keys>{KEYS}</Keys>
      </span>
    </button>
  );
}
