/*
 * Lays out fields in a grid, one list for each heading, and says what is wrong with a field after
 * it has lost the focus. A row draws a group, a switch or a labelled control; a group opens a list
 * of its own inside a box, which lets forms nest. The values belong to the caller. A change
 * travels upwards as a function that every level wraps for its own key, so it is applied to the
 * newest values at the top.
 */
import { type CSSProperties, type ReactNode, useId, useState } from "react";
import { Field } from "#src/ui/input.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { type ControlProps, FieldControl } from "./fieldControl.tsx";
import { answersAround, type FieldValues, groupOf, problemWith, shownFields } from "./formAnswers.ts";
import type { FormField } from "./formFields.ts";

/**
 * The list holds no answers itself and needs the caller to pass changed values back down.
 */
interface FieldListProps {
  /** Those in sight. */
  fields: readonly FormField[];
  /**
   * Covers one level only: the value under a group's key is itself a record for the fields within.
   */
  values: FieldValues;
  /** What the fields of a group can follow. */
  around: FieldValues;
  /**
   * Takes a function and not finished values, so that changes made shortly after each other don't
   * overwrite one another.
   */
  onChange: (change: (before: FieldValues) => FieldValues) => void;
}

/** Fields under each other, or beside each other where they say how wide they are and there is room. */
export function FieldList({ fields, values, around, onChange }: FieldListProps) {
  // Each heading once, in the order of first appearance; fields without one form a list under
  // undefined. With A, B under "Address" and C, the result is a list of A and C, then a box with
  // B, so C moves up ahead of B.
  const headings = [...new Set(fields.map(({ heading }) => heading))];
  return headings.map((heading) => {
    // The grid follows the width of its container. In a narrow one each field takes the full row;
    // with enough room it takes its columns, or all twelve if it names none. The key is needed for
    // the list that is returned without a box.
    const list = (
      <div key={heading ?? ""} className="@container">
        <div className="grid grid-cols-12 gap-x-3 gap-y-2">
          {fields
            .filter((field) => field.heading === heading)
            .map((field) => (
              <div
                key={field.key}
                style={{ "--columns": field.columns ?? 12 } as CSSProperties}
                className="col-span-full min-w-0 @md:[grid-column:span_var(--columns)]"
              >
                <FieldRow
                  field={field}
                  value={values[field.key]}
                  around={around}
                  onChange={(change) =>
                    onChange((before) => ({
                      ...before,
                      [field.key]: typeof change === "function" ? change(before[field.key]) : change,
                    }))
                  }
                />
              </div>
            ))}
        </div>
      </div>
    );
    // Only a named heading gets a box; the other fields stand directly in the form.
    return heading ? (
      <FieldBox key={heading} title={heading}>
        {list}
      </FieldBox>
    ) : (
      list
    );
  });
}

/** Fields that belong together. */
export function FieldBox({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  // Names the group by its title for screen readers, and stays unique when the same title occurs
  // twice.
  const id = useId();
  return (
    <div
      role="group"
      aria-labelledby={id}
      className="flex flex-col gap-2 rounded-card border border-line px-3 pt-2 pb-2.5"
    >
      <div>
        <div id={id} className="font-semibold [overflow-wrap:anywhere]">
          {title}
        </div>
        {hint && <div className="text-sm text-muted">{hint}</div>}
      </div>
      {children}
    </div>
  );
}

/** What is wrong with a field is said as soon as the person has left it. */
function FieldRow({ around, ...props }: ControlProps & { around: FieldValues }) {
  const { field, value, onChange } = props;
  // Never goes back to false: after the first time the message comes and goes with the value
  // alone. It stands before the early returns because hooks must run on every render.
  const [wasLeft, setWasLeft] = useState(false);
  if (field.type === "group") return <Group {...props} around={around} />;
  // A missing value shows as off, since only true counts as on.
  if (field.type === "switch")
    return <SwitchRow field={field} isOn={value === true} onChange={(isOn) => onChange(isOn)} />;
  // Blur events bubble in React, so this one handler notices the focus leaving any part of the
  // control, even if it only moves on to another part of the same field.
  return (
    <div onBlur={() => setWasLeft(true)}>
      <Field
        label={field.label}
        hint={field.description}
        required={field.isRequired}
        aside={field.type === "slider" && `${Number(value)}${field.look.unit ?? ""}`}
        error={wasLeft && problemWith(field, value)}
      >
        <FieldControl {...props} />
      </Field>
    </div>
  );
}

/**
 * The group's value is read as a record, changed as one and put back under its key by the list
 * outside.
 */
function Group({ field, value, around, onChange }: ControlProps & { around: FieldValues }) {
  const values = groupOf(value);
  // Which inner fields are in sight can depend on answers outside the group, so the outer ones are
  // passed in beside its own. The list within then gets both, for groups nested deeper.
  const shown = shownFields(field.fields, values, around);
  return (
    <FieldBox title={field.label} hint={field.description}>
      <FieldList
        fields={shown}
        values={values}
        around={answersAround(field.fields, shown, values, around)}
        onChange={(change) => onChange((before) => change(groupOf(before)))}
      />
    </FieldBox>
  );
}

/**
 * The switch reports a bare boolean, which the row passes on as the field's whole value.
 */
interface SwitchRowProps {
  field: FormField;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
}

function SwitchRow({ field: { label, description }, isOn, onChange }: SwitchRowProps) {
  // Links the label and the description to the switch: a press on the label turns it, and the note
  // is named only if the field has one.
  const id = useId();
  return (
    <div className="flex items-start justify-between gap-3 py-0.5">
      <div className="min-w-0">
        <label htmlFor={id} className="text-sm font-semibold">
          {label}
        </label>
        {description && (
          <div id={`${id}-note`} className="text-sm text-muted">
            {description}
          </div>
        )}
      </div>
      <Switch
        id={id}
        aria-describedby={description && `${id}-note`}
        checked={isOn}
        onCheckedChange={onChange}
        className="mt-0.5"
      />
    </div>
  );
}
