/*
 * Shows a document's icon and, for those who can edit, opens a popover to choose another from a
 * grid, type one in, or remove it. All three end in pick, which reports the icon and closes the
 * popover. The icon itself is kept by the caller.
 */
import { Smile } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

export interface DocumentIconProps {
  /**
   * An empty string means that there is none.
   */
  icon: string;
  canEdit: boolean;
  onChange(icon: string): void;
}

/** The sign that a document has in front of its name, wherever it is listed. */
export function DocumentIcon({ icon, canEdit, onChange }: DocumentIconProps) {
  const { t } = useTranslation("kivdoc");
  const [isOpen, setOpen] = useState(false);
  // Readers get the bare sign, or nothing at all, and no button.
  if (!canEdit) return icon ? <span className={SIGN}>{icon}</span> : null;
  const pick = (next: string) => {
    onChange(next);
    setOpen(false);
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        {icon ? (
          <button
            type="button"
            aria-label={t("changeIcon", "更换图标")}
            className={cx(SIGN, "rounded-control hover:bg-hover")}
          >
            {icon}
          </button>
        ) : (
          <Button variant="quiet" size="small" icon={<Smile size={14} />}>
            {t("addIcon", "添加图标")}
          </Button>
        )}
      </PopoverTrigger>
      <PopoverContent aria-label={t("pickIcon", "选择图标")} className="w-auto p-2">
        <div className="grid grid-cols-10">
          {SIGNS.map((sign) => (
            <button
              key={sign}
              type="button"
              onClick={() => pick(sign)}
              className="size-8 rounded-control text-lg hover:bg-hover"
            >
              {sign}
            </button>
          ))}
        </div>
        <div className="mt-2 flex gap-2">
          <Input
            aria-label={t("icon.other", "其他表情")}
            placeholder={t("icon.other", "其他表情")}
            onChange={(event) => {
              // Runs at each change of the field. Plain letters give undefined, so the popover
              // stays open until a sign arrives, and the first one is taken at once.
              const sign = firstSign(event.target.value);
              if (sign) pick(sign);
            }}
          />
          {icon && <Button onClick={() => pick("")}>{t("icon.remove", "移除")}</Button>}
        </div>
      </PopoverContent>
    </Popover>
  );
}

/**
 * Shared by the bare sign and the button, so that both take up the same room.
 */
const SIGN = "flex size-12 items-center justify-center text-[40px] leading-none select-none";

/** The sign that the system's own picker has put in, however many parts it is made of. */
function firstSign(text: string): string | undefined {
  const signs = [...new Intl.Segmenter().segment(text)].map(({ segment }) => segment);
  // Flags are made of regional indicators, which the first property doesn't cover. In "ab🚀" the
  // letters are passed over and 🚀 is returned.
  return signs.find((sign) => /\p{Extended_Pictographic}|\p{Regional_Indicator}/u.test(sign));
}

/**
 * The space at the end of each part keeps its last sign apart from the next part's first when they
 * are joined. Each sign may stand here only once, as it is also its button's key.
 */
const SIGNS = (
  "📄 📝 📒 📚 📖 🗂️ 📌 📎 ✏️ 🔖 💡 🎯 🚀 ⭐ 🔥 ✅ ❗ ❓ 💬 📣 📈 📊 💰 🧾 🏷️ 🛒 🏢 🏠 🔧 ⚙️ " +
  "📅 ⏰ 🗓️ ⏳ 🔔 📮 📞 ✉️ 🌐 🔒 💻 🖥️ 📱 🎨 🎬 🎵 📷 🧪 🔬 🧭 👋 🤝 👥 🧑‍💻 🙌 ❤️ 🎉 🎁 🏆 🎓 " +
  "🌱 🌳 🌸 🌊 ⛵ ✈️ 🚲 🗺️ 🏔️ ☀️ 🍎 ☕ 🍜 🍰 🐱 🐶 🐟 🦉 🐝 🐢"
).split(" ");
