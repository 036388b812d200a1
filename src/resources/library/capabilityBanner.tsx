/*
 * Draws a folding banner of ready-made requests, worded for documents when the type is "kivdoc"
 * and for tables otherwise. Scenarios become tiles and commands become entries of a menu; both
 * turn their key or name into a translated prompt and hand it to `begin`, which opens the task.
 * The folded state is read from the kept choice at mount and written back at each press of the
 * title, under a key of its own for each type.
 */
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { CAPABILITIES, type Capabilities } from "./capabilities.ts";
import { keepChoice, readChoice } from "./keptChoice.ts";

/** Says above the documents, or the tables, what an agent could do with them. A press begins a task with its words. */
export function CapabilityBanner({ type }: { type: keyof typeof CAPABILITIES }) {
  const { t } = useTranslation("context");
  const storageKey = `norvane:${type}:capabilityBanner:collapsed`;
  // The kept value says "collapsed", the state says "open", so the two are opposites. Anything but
  // "true", such as no choice made yet, leaves the banner open.
  const [isOpen, setOpen] = useState(() => readChoice(storageKey) !== "true");
  const { scenarios, commands }: Capabilities = CAPABILITIES[type];
  const count = commands.length;
  const isDoc = type === "kivdoc";
  // Shared by tiles and menu entries. A falsy answer from `openTaskWith` means that no task was
  // opened, and the toast keeps the press from passing without any sign.
  const begin = (prompt: string) => {
    if (!openTaskWith({ prompt }))
      toast.info(t("chat:resourceLink.noSpace", "当前无工作空间上下文，无法在工作空间内打开"));
  };
  return (
    <section className="mx-5 mb-2 shrink-0 rounded-card border border-line p-1">
      <div className="flex items-center gap-1">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => {
            setOpen(!isOpen);
            // `isOpen` is still the value of this render, in spite of `setOpen` above, and the old
            // "open" equals the new "collapsed". Closing an open banner therefore keeps "true",
            // and the next mount starts folded.
            keepChoice(storageKey, String(isOpen));
          }}
          className="flex h-7 min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left text-muted hover:bg-hover"
        >
          <ChevronDown
            size={14}
            aria-hidden
            className={cx("transition-[rotate] duration-(--motion-fast)", !isOpen && "-rotate-90")}
          />
          <span className="truncate">
            {isDoc
              ? t("home.docCapability.title", "让 AI 帮你处理文档")
              : t("home.tableCapability.title", "让 AI 帮你处理表格")}
          </span>
        </button>
        {isOpen && (
          <Menu>
            <MenuTrigger>
              <Button size="small" variant="quiet">
                {isDoc
                  ? t("home.docCapability.viewAll", "查看全部 {{count}} 项文档能力", { count })
                  : t("home.tableCapability.viewAll", "查看全部 {{count}} 项表格能力", { count })}
              </Button>
            </MenuTrigger>
            <MenuContent align="end">
              <MenuEntries
                entries={commands.map(({ name, Icon }) => {
                  const task = t(`capability.commands.${name}`);
                  // The translated task serves twice, as the label of the entry and inside the
                  // prompt. The command's own name goes along untranslated, in backticks, so that
                  // it stands apart from the sentence around it.
                  const prompt = t("capability.commandPrompt", "帮我{{task}}。你可以用 {{command}} 完成。", {
                    task,
                    command: `\`${name}\``,
                  });
                  return { label: task, icon: <Icon />, onSelect: () => begin(prompt) };
                })}
              />
            </MenuContent>
          </Menu>
        )}
      </div>
      {isOpen && (
        <div className="grid grid-cols-2 gap-1 @3xl/library:grid-cols-4">
          {scenarios.map(({ key, Icon }) => (
            <button
              key={key}
              type="button"
              onClick={() => begin(t(`capability.${key}.prompt`))}
              className="flex min-w-0 gap-2 rounded-control p-2 text-left hover:bg-hover"
            >
              <Icon size={16} aria-hidden className="mt-0.5 shrink-0 text-muted" />
              <span className="min-w-0">
                <span className="block truncate font-semibold">{t(`capability.${key}.title`)}</span>
                <span className="line-clamp-2 text-sm text-muted">{t(`capability.${key}.description`)}</span>
              </span>
            </button>
          ))}
        </div>
      )}
    </section>
  );
}
