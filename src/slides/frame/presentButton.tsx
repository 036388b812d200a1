/*
 * Offers the start of the show as a split button: the wide part starts at once, and the arrow
 * opens a menu with the other ways. All of them end in onStartShow, and nothing about the show is
 * kept here.
 */
import { ChevronDown, Play } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { openSpeakerWindow } from "../show/speakerWindow.ts";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#src/ui/menu.tsx";

/**
 * False starts from the current page. The window is given only when the speaker's view was chosen.
 */
export type StartShow = (fromBeginning: boolean, speakerWindow?: Window) => void;

/** Begins the show, with the first page unless somebody chooses otherwise. */
export function PresentButton({ onStartShow }: { onStartShow: StartShow }) {
  // For the speaker's view, openSpeakerWindow is called as an argument and so runs before
  // onStartShow, still within the press. Browsers tend to block windows that are opened later than
  // that.
  const { t } = useTranslation("kivslide");
  return (
    <div className="flex shrink-0">
      <Button
        variant="primary"
        size="small"
        icon={<Play size={14} />}
        className="rounded-r-none"
        onClick={() => onStartShow(true)}
      >
        <span className="@max-sm/bar:sr-only">{t("present.title")}</span>
      </Button>
      <Menu>
        <MenuTrigger>
          <IconButton
            variant="primary"
            size="small"
            label={t("present.title")}
            className="rounded-l-none border-l border-l-current/25"
          >
            <ChevronDown size={14} />
          </IconButton>
        </MenuTrigger>
        <MenuContent align="end">
          <MenuItem onSelect={() => onStartShow(true)}>{t("present.fromBeginning")}</MenuItem>
          <MenuItem onSelect={() => onStartShow(false)}>{t("present.fromCurrent")}</MenuItem>
          <MenuItem onSelect={() => onStartShow(true, openSpeakerWindow())}>
            {t("present.withSpeakerView", "使用演讲者视图")}
          </MenuItem>
        </MenuContent>
      </Menu>
    </div>
  );
}
