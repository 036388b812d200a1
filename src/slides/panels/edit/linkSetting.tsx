import { useState } from "react";
import { useTranslation } from "react-i18next";
import { linkFromHref } from "#protocol/slides/links.ts";
import type { ElementLink } from "#protocol/slides/model.ts";
import { Input } from "#src/ui/input.tsx";
import { Setting } from "./settings.tsx";

interface LinkSettingProps {
  link: ElementLink | undefined;
  onChange: (link: ElementLink | undefined) => void;
}

/** Where a press on the element leads in the show: an address on the web, or another page of the deck. */
export function LinkSetting({ link, onChange }: LinkSettingProps) {
  const { t } = useTranslation("kivslide");
  const label = t("toolbar.link");
  /** What the person types; nothing while nobody is typing. */
  const [typed, setTyped] = useState<string>();
  const next = typed?.trim() ? linkFromHref(typed) : undefined;
  const isWrong = Boolean(typed?.trim()) && !next;
  const commit = () => {
    if (typed === undefined || isWrong) return;
    setTyped(undefined);
    if (next?.target !== link?.target) onChange(next);
  };
  return (
    <Setting label={label}>
      <Input
        aria-label={label}
        boxClassName="w-36"
        placeholder={t("link.placeholder")}
        value={typed ?? link?.target ?? ""}
        invalid={isWrong}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={commit}
        onEnter={commit}
        onEscape={() => setTyped(undefined)}
      />
    </Setting>
  );
}
