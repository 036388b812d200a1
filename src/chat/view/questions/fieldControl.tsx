/*
 * Picks the input for a field by its type and translates between the stored value and what that
 * input takes. A stored value can be text, a number, a list or missing, so each branch first
 * brings it into the shape its control needs. Changes go up through onChange, mostly as a finished
 * value, where undefined means that nothing is given. Uploads get onChange itself, since their
 * result can come after other changes.
 */
import type { ReactNode } from "react";
import { Checkbox } from "#src/ui/choice.tsx";
import { ColorPicker } from "#src/ui/colorPicker.tsx";
import { DatePicker } from "#src/ui/datePicker.tsx";
import { Input, Textarea } from "#src/ui/input.tsx";
import { NumberAnswer } from "#src/ui/numberField.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { Select } from "#src/ui/select.tsx";
import { Slider } from "#src/ui/slider.tsx";
import { UploadField } from "./uploadField.tsx";
import { type FieldValue, stringsOf } from "./formAnswers.ts";
import type { FormField } from "./formFields.ts";

/**
 * The value comes from the form's answers and isn't held here, so a control shows a change only
 * after the caller has passed it back down.
 */
export interface ControlProps {
  field: FormField;
  value: FieldValue | undefined;
  /** A function where the value may have changed meanwhile. */
  onChange: (
    value: FieldValue | undefined | ((before: FieldValue | undefined) => FieldValue | undefined),
  ) => void;
}

/** What a field is filled in with. */
export function FieldControl({ field, value, onChange }: ControlProps): ReactNode {
  const { placeholder, options, limits, look } = field;
  // Only text passes. A number or a list gives undefined, which the text inputs show as an empty
  // field.
  const words = typeof value === "string" ? value : undefined;
  // The ids of the options are what gets stored; their labels are only for display.
  const choices = options.map(({ id, label }) => ({ value: id, label }));
  switch (field.type) {
    case "textarea":
      return (
        <Textarea
          autoGrow
          rows={look.rows ?? 2}
          placeholder={placeholder}
          value={words ?? ""}
          onChange={({ target }) => onChange(target.value)}
        />
      );
    // Both a number and a text are handed on, so a value held as text stays in sight; anything
    // else counts as empty.
    case "number":
      return (
        <NumberAnswer
          placeholder={placeholder}
          value={typeof value === "number" ? value : words}
          min={limits.min}
          max={limits.max}
          step={look.step}
          trailing={look.unit}
          onChange={onChange}
        />
      );
    // Number(undefined) is NaN, so a slider needs a value from the start, such as the default of
    // its field.
    case "slider":
      return (
        <Slider
          value={Number(value)}
          min={limits.min}
          max={limits.max}
          step={look.step}
          onChange={onChange}
        />
      );
    case "select":
      // Buttons have no entry for taking the choice back, unlike the list below.
      if (look.hasButtons)
        return (
          <SegmentedControl
            className="w-fit max-w-full flex-wrap"
            value={words ?? ""}
            onValueChange={onChange}
            options={choices}
          />
        );
      // A list that need not be answered gets an empty first entry to undo a choice. Its value ""
      // is turned into undefined on the way up, so the field counts as not given and not as an
      // empty text.
      return (
        <Select
          className="w-full"
          placeholder={placeholder}
          value={words}
          onValueChange={(id) => onChange(id || undefined)}
          options={field.required ? choices : [{ value: "", label: placeholder ?? "—" }, ...choices]}
        />
      );
    case "multiselect": {
      // Ticking "b" after "a" stores ["a", "b"], in the order of ticking and not of the options;
      // unticking "a" then leaves ["b"].
      const chosen = stringsOf(value);
      return (
        <div role="group" aria-label={field.label} className="flex flex-wrap gap-x-5 gap-y-1">
          {options.map(({ id, label }) => (
            <Checkbox
              key={id}
              checked={chosen.includes(id)}
              onCheckedChange={(isOn) =>
                onChange(isOn ? [...chosen, id] : chosen.filter((other) => other !== id))
              }
            >
              {label}
            </Checkbox>
          ))}
        </div>
      );
    }
    case "color":
      return (
        <ColorPicker
          aria-label={field.label}
          className="w-fit"
          color={words}
          onChange={(hex) => onChange(hex)}
        />
      );
    // A cleared date comes as null or undefined and is stored as undefined in both cases.
    case "date":
      return (
        <DatePicker
          disableTimePicker
          placeholder={placeholder}
          value={words}
          onChange={(day) => onChange(day ?? undefined)}
        />
      );
    // The function form of onChange matters here: when the upload ends, the value may no longer be
    // the one this render knew.
    case "upload":
      return <UploadField field={field} value={value} onChange={onChange} />;
    // Takes "input" and any type without a case of its own. Groups and switches are drawn by the
    // list of fields before it gets here. "new-password" asks the browser not to fill in a saved
    // password.
    default:
      return (
        <Input
          type={look.isSecret ? "password" : "text"}
          autoComplete={look.isSecret ? "new-password" : undefined}
          placeholder={placeholder}
          value={words ?? ""}
          onChange={({ target }) => onChange(target.value)}
        />
      );
  }
}
