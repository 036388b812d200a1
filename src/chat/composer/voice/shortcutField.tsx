/*
 * Shows the keys of a command on a button and, once that is pressed, catches key presses on the
 * window until a usable combination comes. The new keys go to the parent through onChange and come
 * back as `value`; the field itself keeps only whether it listens. Escape, a second press or the
 * loss of focus ends the listening without a change.
 */
import { RotateCcw } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Keys, pressedKeys } from "#src/ui/keys.tsx";
import { getShortcuts } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";

interface ShortcutFieldProps {
  label: string;
  /** The id of the command, which may keep its keys. */
  id: string;
  value: string;
  defaultValue: string;
  onChange: (keys: string) => void;
}

/** Shows the keys of a command. After a press on it, the next combination takes their place. */
export function ShortcutField({ label, id, value, defaultValue, onChange }: ShortcutFieldProps) {
  const { t } = useTranslation("settings");
  const [isListening, setIsListening] = useState(false);
  const take = useEffectEvent((event: KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    if (event.key === "Escape") return setIsListening(false);
    const keys = pressedKeys(event);
    if (!keys) return;
    // A command may have one combination, several or none, so all are brought to a flat list. The
    // command's own id is left out: pressing its present keys again is no clash. After a clash the
    // field goes on listening.
    const other = getShortcuts().find((one) => one.id !== id && [one.keys ?? []].flat().includes(keys));
    if (other)
      return toast.info(
        t("voice.shortcutTaken", "「{{name}}」已在使用这个快捷键", { name: other.label?.() ?? keys }),
      );
    onChange(keys);
    setIsListening(false);
  });
  useEffect(() => {
    if (!isListening) return;
    const listen = (event: KeyboardEvent) => take(event);
    // Listens in the capture phase, so that `take` can stop the event before handlers further down
    // act on the keys.
    window.addEventListener("keydown", listen, true);
    return () => window.removeEventListener("keydown", listen, true);
  }, [isListening]);
  return (
    <div className="flex items-center gap-1">
      {value !== defaultValue && (
        <IconButton label={t("voice.shortcutReset", "恢复默认快捷键")} onClick={() => onChange(defaultValue)}>
          <RotateCcw size={14} />
        </IconButton>
      )}
      <Button
        aria-label={label}
        aria-pressed={isListening}
        onClick={() => setIsListening(!isListening)}
        onBlur={() => setIsListening(false)}
      >
        {isListening ? t("voice.shortcutRecording", "请按下组合键…") : <Keys>{value}</Keys>}
      </Button>
    </div>
  );
}
