/*
 * Shows the table's emoji, or a plain table symbol where it has none. With the right to change
 * fields the sign becomes a button whose popover offers a fixed set of emojis and, if one is set,
 * its removal. A choice is sent through `updateTableIcon`, and the sign follows once the store has
 * the answer.
 */
import { Table2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { toast } from "#src/ui/toast.tsx";
import { updateTableIcon } from "./tableInfo.ts";

/**
 * Split at spaces and not by character, which keeps emojis made of several code points whole.
 * There must be exactly one space between two: a second would add an empty entry, and choosing
 * that would remove the icon. Each may occur once, as it is also the React key.
 */
const COMMON_EMOJIS =
  "📊 📈 📋 📅 📌 📁 📦 🧾 💼 💰 🏦 🛒 🏷️ 🎯 🚀 ⭐ ✅ 🔥 💡 🔧 🧪 🎨 🎬 📷 📚 ✏️ 📞 ✉️ 👥 🧑 🏠 🏢 🚚 ✈️ 🌍 🌱 🐞 🍽️ ☕ 🎉".split(
    " ",
  );

/** The sign before the table's name; whoever may change the table chooses another one. */
export function TableIcon() {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  const icon = useTable(({ table }) => table?.icon ?? "");
  const mayChange = useTable(({ rights }) => rights.fields);
  const sign = icon ? <span aria-hidden>{icon}</span> : <Table2 size={16} aria-hidden className="shrink-0" />;
  // Stands below all hooks, so their number stays the same when the rights change.
  if (!mayChange) return sign;

  // Nothing is drawn ahead of the answer: the popover closes at once, the old sign stays until the
  // request succeeds, and after a failure it simply remains. An empty string removes the icon.
  const choose = (next: string) =>
    void updateTableIcon(session, next).catch((error: unknown) =>
      toast.error(failureText(error, t("apiErrors.updateFailed", "更新表格失败"))),
    );
  const title = t("toolbar.emojiPickerTitle", "选择图标");
  return (
    <Popover>
      <PopoverTrigger>
        <button
          type="button"
          aria-label={title}
          title={title}
          className="-mx-1 flex size-6 shrink-0 items-center justify-center rounded-control hover:bg-hover"
        >
          {sign}
        </button>
      </PopoverTrigger>
      <PopoverContent aria-label={title} className="w-auto">
        <div className="grid grid-cols-8 gap-0.5">
          {COMMON_EMOJIS.map((emoji) => (
            <PopoverClose key={emoji}>
              <button
                type="button"
                title={emoji}
                aria-pressed={emoji === icon}
                className="flex size-7 items-center justify-center rounded-control text-lg hover:bg-hover aria-pressed:bg-selected"
                onClick={() => choose(emoji)}
              >
                {emoji}
              </button>
            </PopoverClose>
          ))}
        </div>
        {icon && (
          <PopoverClose>
            <Button variant="quiet" className="mt-2" onClick={() => choose("")}>
              {t("toolbar.removeIcon", "移除图标")}
            </Button>
          </PopoverClose>
        )}
      </PopoverContent>
    </Popover>
  );
}
