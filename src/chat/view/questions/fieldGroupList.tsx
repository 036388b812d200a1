/*
 * Lays out the fields of a form in a grid, puts those under a common heading into a box, and shows
 * what is wrong with a field once its person has left it. Each field is drawn as a group, a switch
 * or a labelled control, and a group holds a list of its own, so forms can nest. Values go down
 * and changes come up as functions: each level wraps the change of the level below it, until the
 * owner of the form applies it to the newest values.
 */
import { createContext, type CSSProperties, type ReactNode, use, useId, useState } from "react";
import { Field } from "#src/ui/input.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { type ControlProps, FieldControl } from "./fieldControl.tsx";
import { answersAround, type FieldValues, groupOf, validateFormField, shownFields } from "./formAnswers.ts";
import type { FormField } from "./formFields.ts";

interface FieldGroupListProps {
  /** The fields in sight. */
  fields: readonly FormField[];
  /**
   * Holds values by key for the fields of this level only; a group's value is again such a record.
   */
  values: FieldValues;
  /** What the fields of a group can follow. */
  around: FieldValues;
  /**
   * Gets a function from old values to new ones, so two changes made before the next render both
   * count.
   */
  onChange: (change: (before: FieldValues) => FieldValues) => void;
}

/** Fields under each other, or beside each other where they say how wide they are and there is room. */
export function FieldGroupList({ fields, values, around, onChange }: FieldGroupListProps) {
  // The container makes the columns depend on the width of this list and not on that of the
  // window, so a list inside a box also goes into one column when its own room is narrow.
  return (
    <div className="@container">
      <div className="grid grid-cols-12 gap-x-3 gap-y-2">
        {fields.map((field, place) => {
          const { key, heading, columns } = field;
          // A plain field changes only its own key. A control may send a value or a function; the
          // function gets the value as it is when the change is applied.
          if (!heading)
            return (
              <Cell key={key} columns={columns}>
                <FormFieldSlot
                  field={field}
                  value={values[key]}
                  around={around}
                  onChange={(change) =>
                    onChange((before) => ({
                      ...before,
                      [key]: typeof change === "function" ? change(before[key]) : change,
                    }))
                  }
                />
              </Cell>
            );
          // Fields with the same heading share one box, even if others stand between them.
          const together = fields.filter((other) => other.heading === heading);
          // The box stands where the first of its fields is. With A, B under "Address", C and D
          // under "Address", B draws the box with B and D, and D draws nothing.
          if (fields.indexOf(together[0]!) < place) return null;
          // The heading is taken off the copies; otherwise the inner list would open the same box
          // again without end. Values and changes pass through as they are, since a heading is no
          // level in the answer.
          return (
            <Cell key={`under ${heading}`}>
              <FieldBox title={heading}>
                <FieldGroupList
                  fields={together.map((each) => ({ ...each, heading: undefined }))}
                  values={values}
                  around={around}
                  onChange={onChange}
                />
              </FieldBox>
            </Cell>
          );
        })}
      </div>
    </div>
  );
}

/**
 * Takes the whole row unless the list is wide enough; then the field takes its number of the
 * twelve columns, or all twelve if it names none.
 */
function Cell({ columns = 12, children }: { columns?: number; children: ReactNode }) {
  return (
    <div
      style={{ "--columns": columns } as CSSProperties}
      className="col-span-full min-w-0 @md:[grid-column:span_var(--columns)]"
    >
      {children}
    </div>
  );
}

/** Fields that belong together. */
export function FieldBox({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  // Ties the title to the group, so that a screen reader names the box by it.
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

/** Around fields whose person has tried to send them. */
export const ProblemsShown = createContext(false);

/**
 * A field of a form, with what is wrong with it: this is said as soon as the person has left it, or wants to send it.
 */
function FormFieldSlot({ around, ...props }: ControlProps & { around: FieldValues }) {
  const { field, value, onChange } = props;
  // Stays true once set, so the message then follows the value as it is corrected. It has to come
  // before the returns for groups and switches, as hooks must run in the same order.
  const [wasLeft, setWasLeft] = useState(false);
  const isSaid = use(ProblemsShown) || wasLeft;
  if (field.type === "group") return <GroupField {...props} around={around} />;
  // Anything but true shows as off, also a value that is missing. A switch shows no problem, as it
  // always stands on one side.
  if (field.type === "switch")
    return <SwitchField field={field} isOn={value === true} onChange={(isOn) => onChange(isOn)} />;
  return (
    <div
      onBlur={({ currentTarget, relatedTarget }) => {
        // a calendar or list that opens from the field belongs to it
        const opened = relatedTarget?.closest("[role=dialog], [role=listbox]");
        // The focus has left when it went nowhere or to something that isn't in a dialog or list.
        // If the whole form lies in a dialog, that dialog contains this field too, so moving on
        // within it also counts as leaving.
        if (!opened || opened.contains(currentTarget)) setWasLeft(true);
      }}
    >
      <Field
        label={field.label}
        hint={field.description}
        required={field.required}
        aside={field.type === "slider" && `${Number(value)}${field.look.unit ?? ""}`}
        error={isSaid && validateFormField(field, value)}
      >
        <FieldControl {...props} />
      </Field>
    </div>
  );
}

/**
 * Draws a nested form. Its fields can follow answers of the outer levels as well as their own
 * neighbours, since around is passed on and added to.
 */
function GroupField({ field, value, around, onChange }: ControlProps & { around: FieldValues }) {
  const values = groupOf(value);
  // Goes by the group's own fields and values, with the outer answers beside them, so a field can
  // appear or vanish with an answer given outside the group.
  const shown = shownFields(field.fields, values, around);
  return (
    <FieldBox title={field.label} hint={field.description}>
      <FieldGroupList
        fields={shown}
        values={values}
        around={answersAround(field.fields, shown, values, around)}
        onChange={(change) => onChange((before) => change(groupOf(before)))}
      />
    </FieldBox>
  );
}

/**
 * Takes a plain boolean and not the wider change of the other controls, as a switch has no third
 * state.
 */
interface SwitchFieldProps {
  field: FormField;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
}

function SwitchField({ field: { label, description }, isOn, onChange }: SwitchFieldProps) {
  // One id serves for the label, which also makes it pressable, and with "-note" added for the
  // description, which is referred to only where there is one.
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
