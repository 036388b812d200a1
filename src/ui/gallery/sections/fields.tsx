/*
 * Shows the icons of the field types, two ways to choose from a list, and rows of rules that can
 * be sorted and deleted. One list of type names feeds the icon grid, the options and the rules, so
 * they have to agree on its spelling.
 */
import { arrayMove, verticalListSortingStrategy } from "@dnd-kit/sortable";
import { useState } from "react";
import { ComboboxSelect } from "../../combobox.tsx";
import { FieldTypeIcon } from "../../fieldIcons.tsx";
import { Input } from "../../input.tsx";
import { Select } from "../../select.tsx";
import { DndOverlayContainer, DndProvider } from "../../sortable.tsx";
import { SortableRuleRow } from "../../sortableRuleRow.tsx";
import { Example } from "../example.tsx";

export const title = "Fields and rules";

/**
 * Split at single spaces, so a double space or a line break in the string would yield a wrong type
 * name.
 */
const TYPES =
  "text long_text number rating select multi_select date created_time last_modified_time checkbox url link email phone attachment user created_by last_modified_by percent".split(
    " ",
  );
/**
 * Built once for the module, so the search field and every rule row share the same options and
 * icons.
 */
const FIELDS = TYPES.map((value) => ({ value, label: value, icon: <FieldTypeIcon type={value} /> }));

/**
 * 2,000 options, which shows how the select copes with a long list.
 */
const PLACES = Array.from({ length: 2_000 }, (_, index) => `Place ${index + 1}`).map((value) => ({
  value,
  label: value,
}));

export default function Fields() {
  const [place, setPlace] = useState<string>();
  // Each string is the row's key, its drag id and the value of its field choice, so none may occur
  // twice. The choice in a row does nothing when used, which keeps these ids stable.
  const [rules, setRules] = useState(["date", "number", "user"]);
  return (
    <>
      <Example name="Field types">
        <ul className="grid w-full grid-cols-4 gap-2">
          {TYPES.map((type) => (
            <li key={type} className="flex items-center gap-2">
              <FieldTypeIcon type={type} />
              {type}
            </li>
          ))}
        </ul>
      </Example>
      <Example name="Choice with search">
        <ComboboxSelect
          aria-label="Field"
          placeholder="选择字段"
          className="w-48"
          options={FIELDS}
          onSelect={() => {}}
        />
        <Select
          aria-label="Place"
          placeholder="One of 2,000"
          className="w-48"
          value={place}
          options={PLACES}
          onValueChange={setPlace}
        />
      </Example>
      <Example name="Rules in order">
        <DndProvider
          onDragEnd={({ active, over }) => {
            // Dropping "user" on "date" moves index 2 to 0 and gives user, date, number. Drag ids
            // may be strings or numbers, hence the conversion before the lookup. Without a target
            // the order stays.
            if (over)
              setRules(arrayMove(rules, rules.indexOf(String(active.id)), rules.indexOf(String(over.id))));
          }}
        >
          <DndOverlayContainer items={rules} strategy={verticalListSortingStrategy}>
            <div className="flex w-[520px] flex-col gap-2">
              {rules.map((rule) => (
                <SortableRuleRow
                  key={rule}
                  id={rule}
                  canDrag
                  onDelete={() => setRules(rules.filter((other) => other !== rule))}
                >
                  <ComboboxSelect
                    aria-label="Field"
                    className="w-48"
                    value={rule}
                    options={FIELDS}
                    onSelect={() => {}}
                  />
                  <Input aria-label="Value" boxClassName="w-44" />
                </SortableRuleRow>
              ))}
            </div>
          </DndOverlayContainer>
        </DndProvider>
      </Example>
    </>
  );
}
