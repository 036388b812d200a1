/*
 * Shows a time of day on a button and lets the person edit it in a popover. The edit lives in a
 * local draft, so the parent hears of it through `onChange` when the popover is confirmed or left
 * by a click elsewhere, not at every keystroke. The button keeps showing the parent's value, with
 * two digits each for hour and minute.
 */
import { Clock } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { clockTime } from "../model/triggerFrequency.ts";
import { parseTimeOfDay } from "./trackerForm.ts";

interface TrackerTimePickerProps {
  /** "HH:MM". */
  value: string;
  onChange: (value: string) => void;
  label: string;
}

export function TrackerTimePicker({ value, onChange, label }: TrackerTimePickerProps) {
  const { t } = useTranslation("kivtracker");
  const [isOpen, setIsOpen] = useState(false);
  const [draft, setDraft] = useState(value);
  const shown = clockTime(...parseTimeOfDay(value));
  const take = () => {
    // A time input gives an empty string while its time is incomplete. That must not reach the
    // parent, nor must a time equal to the one already shown.
    if (draft && draft !== shown) onChange(draft);
  };
  const confirm = () => {
    take();
    setIsOpen(false);
  };
  return (
    <Popover
      open={isOpen}
      onOpenChange={(next) => {
        setIsOpen(next);
        // Each opening starts from the parent's value, so a draft left over from before doesn't
        // come back.
        if (next) setDraft(shown);
      }}
    >
      <PopoverTrigger>
        <Button
          aria-label={labelled(label, shown)}
          icon={<Clock size={14} aria-hidden />}
          className="tabular-nums"
          data-testid="tracker-at"
        >
          {shown}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        className="flex w-auto gap-2"
        onOpenAutoFocus={(event) => event.preventDefault()}
        // whoever goes on to the next field, or saves, means the time that stands here
        onInteractOutside={take}
      >
        <Input
          type="time"
          aria-label={label}
          value={draft}
          onChange={({ target }) => setDraft(target.value)}
          onEnter={confirm}
        />
        <Button onClick={confirm} data-testid="tracker-at-confirm">
          {t("createDialog.confirmTime", "确认")}
        </Button>
      </PopoverContent>
    </Popover>
  );
}
