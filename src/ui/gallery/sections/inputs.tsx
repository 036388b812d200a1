/*
 * Shows text inputs, selects, checkboxes and radio groups in their states, alone and inside a
 * Field. The text inputs keep their own text from a default value, while the choices are
 * controlled from here. Inputs and selects outside a Field carry an aria-label, since no visible
 * label names them.
 */
import { AtSign, Search } from "lucide-react";
import { useState } from "react";
import { Checkbox, RadioGroup } from "../../choice.tsx";
import { Field, Input, Textarea } from "../../input.tsx";
import { Select } from "../../select.tsx";
import { Example } from "../example.tsx";

export const title = "Inputs and choices";

/**
 * One list for the selects and the radio groups, so both have to cope with the same cases: a long
 * label, a description and a disabled entry. The select with headings nests it as one of its
 * groups.
 */
const ROLES = [
  { value: "owner", label: "所有者" },
  { value: "editor", label: "Bearbeitungsberechtigte Person" },
  { value: "viewer", label: "Viewer", description: "Can read, but change nothing" },
  { value: "none", label: "Nobody", disabled: true },
];

export default function Inputs() {
  // Shared by the selects and both radio groups, so one choice moves them all, the disabled select
  // included. The exception is the select with nothing chosen: its value is fixed to undefined, so
  // it keeps its placeholder, though a choice made in it still changes the others.
  const [role, setRole] = useState("editor");
  // Belongs to the first checkbox. The others have a fixed value and no handler, so a click does
  // not change them; this keeps the indeterminate and the unchecked look in view.
  const [checked, setChecked] = useState(true);
  return (
    <>
      <Example name="Input">
        <Input className="w-48" boxClassName="w-56" placeholder="Placeholder" aria-label="Plain" />
        <Input boxClassName="w-56" icon={<Search />} placeholder="搜索" aria-label="With icon" />
        <Input boxClassName="w-56" defaultValue="12" trailing="kg" aria-label="With unit" />
        <Input boxClassName="w-56" defaultValue="Disabled" disabled aria-label="Disabled" />
        <Input boxClassName="w-56" defaultValue="Not right" invalid aria-label="Invalid" />
        <Input boxClassName="w-56" size="small" defaultValue="Small" aria-label="Small" />
        <Input boxClassName="w-56" size="large" defaultValue="Large" aria-label="Large" />
      </Example>
      <Example name="Field">
        <Field
          label="E-Mail-Adresse"
          hint="Wir schicken dir einen Bestätigungscode."
          required
          className="w-64"
        >
          <Input icon={<AtSign />} type="email" />
        </Field>
        <Field label="名称" error="请输入名称" className="w-64">
          <Input />
        </Field>
        <Field label="Description" aside="12/100" className="w-64">
          <Textarea autoGrow defaultValue="A text that may take several lines, and grows with them." />
        </Field>
      </Example>
      <Example name="Select">
        <Select aria-label="Role" className="w-56" value={role} onValueChange={setRole} options={ROLES} />
        <Select
          aria-label="Nothing chosen"
          className="w-56"
          value={undefined}
          placeholder="Bitte auswählen"
          onValueChange={setRole}
          options={[
            { heading: "People", options: ROLES },
            { heading: "Others", options: [{ value: "", label: "Empty" }] },
          ]}
        />
        <Select aria-label="Quiet" quiet value={role} onValueChange={setRole} options={ROLES} />
        <Select aria-label="Disabled" disabled value={role} onValueChange={setRole} options={ROLES} />
        <Field label="In a field" error="Choose another role" className="w-56">
          <Select value={role} onValueChange={setRole} options={ROLES} />
        </Field>
      </Example>
      <Example name="Checkbox">
        <Checkbox checked={checked} onCheckedChange={setChecked}>
          记住我
        </Checkbox>
        <Checkbox checked="indeterminate">Some</Checkbox>
        <Checkbox checked={false} description="You can change this later in the settings.">
          Benachrichtigungen erhalten
        </Checkbox>
        <Checkbox checked disabled>
          Disabled
        </Checkbox>
      </Example>
      <Example name="Radio group">
        <Field label="Role">
          <RadioGroup value={role} onValueChange={setRole} options={ROLES} />
        </Field>
        <RadioGroup look="cards" aria-label="Role" value={role} onValueChange={setRole} options={ROLES} />
      </Example>
    </>
  );
}
