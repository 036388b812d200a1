/*
 * Shows controls that change a value in place: switches, numbers, colours, a list to sort and
 * rename, and a picker for linked records. The simple controls share state in Editing, while Names
 * and Records keep their own. The picker gets its data from loadRecords, which searches and pages
 * through a made-up list in memory after a short wait. Nothing is stored, so mounting the section
 * again brings back the first values.
 */
import { GripVertical, MoreHorizontal } from "lucide-react";
import { useState } from "react";
import { arrayMove, verticalListSortingStrategy } from "@dnd-kit/sortable";
import { Button, IconButton } from "../../button.tsx";
import { ColorPicker } from "../../colorPicker.tsx";
import { choiceChipColors } from "../../colors.ts";
import { useInlineEdit } from "../../inlineEdit.tsx";
import { Field } from "../../input.tsx";
import { type LinkRecord, LinkRecordPicker, type LoadRecords } from "../../linkRecords.tsx";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "../../menu.tsx";
import { NumberField } from "../../numberField.tsx";
import { Slider } from "../../slider.tsx";
import { DndOverlayContainer, DndProvider, SortableItem } from "../../sortable.tsx";
import { Switch } from "../../switch.tsx";
import { Example } from "../example.tsx";

export const title = "Editing";

export default function Editing() {
  // Shared by the number field and the slider, so each follows the other. Both have to keep the
  // same maximum of 400, or one could hold a width that the other cannot show.
  const [width, setWidth] = useState<number>(120);
  // Shared by the first two pickers. The third always gets undefined, to show the state without a
  // colour, yet a choice made in it changes the other two.
  const [color, setColor] = useState("#3498db");
  // Belongs to the first picker alone. The others pass setColor directly and leave the opacity as
  // it is.
  const [opacity, setOpacity] = useState(0.7);
  return (
    <>
      <Example name="Switch">
        <Switch aria-label="Off" />
        <Switch aria-label="On" defaultChecked />
        <Switch aria-label="Small" size="sm" defaultChecked />
        <Switch aria-label="Disabled" disabled defaultChecked />
      </Example>
      <Example name="Number and slider">
        <Field label="Breite" hint="120/3, 50%, +8" className="w-40">
          <NumberField value={width} onChange={setWidth} min={0} max={400} trailing="px" />
        </Field>
        <div className="w-40 pt-6">
          <Slider title="Breite" value={width} max={400} onChange={setWidth} />
        </div>
      </Example>
      <Example name="Colour">
        <ColorPicker
          color={color}
          opacity={opacity}
          showOpacity
          onChange={(next, nextOpacity = 1) => {
            // A change that comes without an opacity counts as fully opaque, through the default
            // of 1 in the parameters.
            setColor(next);
            setOpacity(nextOpacity);
          }}
        />
        <ColorPicker small color={color} onChange={setColor} />
        <ColorPicker color={undefined} onChange={setColor} />
        {["进行中", "Done", "Wartet auf Freigabe", "blue", "redLight1"].map((label) => (
          <span
            key={label}
            style={choiceChipColors({ value: label, color: label })}
            className="rounded-full px-2 py-0.5 text-sm"
          >
            {label}
          </span>
        ))}
      </Example>
      <Example name="Sort and rename">
        <Names />
      </Example>
      <Example name="Linked records">
        <Records />
      </Example>
    </>
  );
}

/**
 * A list whose rows can be dragged by their grip and renamed from their menu. The drag listeners
 * sit on the grip and not on the row, so the input and the menu button keep their own pointer
 * events.
 */
function Names() {
  // The order of the array is the order on the screen. The ids tie together React keys, dragging
  // and renaming, so they stay the same when a name changes.
  const [names, setNames] = useState([
    { id: "a", name: "Umsatzübersicht" },
    { id: "b", name: "产品计划" },
    { id: "c", name: "Team" },
  ]);
  // One editor for the whole list: its state carries the id of the row being renamed, and only
  // that row swaps its text for an input.
  const edit = useInlineEdit();
  // Maps over the latest list, so order and other rows are kept. Without an id no entry matches,
  // and the names stay as they were.
  const rename = (name: string, id?: string) =>
    setNames((before) => before.map((entry) => (entry.id === id ? { id, name } : entry)));
  // Turns a drag id into an index for arrayMove. Dragging "a" onto "c" moves index 0 to 2 and
  // gives b, c, a. A drop outside any row has no target and is skipped before this is called.
  const place = (id: unknown) => names.findIndex((entry) => entry.id === id);
  return (
    <div className="w-64 rounded-card border border-line bg-surface p-1">
      <DndProvider
        onDragEnd={({ active, over }) => over && setNames(arrayMove(names, place(active.id), place(over.id)))}
      >
        <DndOverlayContainer items={names} strategy={verticalListSortingStrategy}>
          {names.map(({ id, name }) => (
            <SortableItem key={id} id={id}>
              {({ setNodeRef, setActivatorNodeRef, style, attributes, listeners, isDragging }) => (
                <div
                  ref={setNodeRef}
                  style={style}
                  className={`flex h-8 items-center gap-2 rounded-control bg-surface px-1 ${isDragging ? "opacity-40" : ""}`}
                >
                  <span
                    ref={setActivatorNodeRef}
                    {...attributes}
                    {...listeners}
                    aria-label={name}
                    className="text-faint"
                  >
                    <GripVertical size={14} />
                  </span>
                  {edit.state?.id === id ? (
                    <input
                      {...edit.getInputProps(rename)}
                      aria-label="Name"
                      className="min-w-0 flex-1 bg-transparent"
                    />
                  ) : (
                    <span className="min-w-0 flex-1 truncate">{name}</span>
                  )}
                  <Menu>
                    <MenuTrigger>
                      <IconButton label={`Actions for ${name}`} size="small">
                        <MoreHorizontal size={13} />
                      </IconButton>
                    </MenuTrigger>
                    <MenuContent>
                      <MenuItem onSelect={() => edit.start(name, id)}>Rename</MenuItem>
                    </MenuContent>
                  </Menu>
                </div>
              )}
            </SortableItem>
          ))}
        </DndOverlayContainer>
      </DndProvider>
    </div>
  );
}

/**
 * The ids are the keys under `fields` in RECORDS; a column with another id would find no value
 * there.
 */
const COLUMNS = [
  { id: "name", name: "Projektbezeichnung" },
  { id: "owner", name: "负责人" },
  { id: "state", name: "Status" },
];

/**
 * 57 records, record-1000 to record-1056, with gaps at different intervals so that they meet in
 * varying combinations. Index 4 has neither title nor state, and index 22 has no title but the
 * very long name.
 */
const RECORDS: LinkRecord[] = Array.from({ length: 57 }, (_, index) => ({
  id: `record-${1000 + index}`,
  title: index % 9 === 4 ? "" : `Projekt ${index + 1}`,
  fields: {
    name:
      index % 5 === 2 ? "Überarbeitung der Datenschutzgrundverordnungsdokumentation" : `Projekt ${index + 1}`,
    owner: [{ name: ["王小明", "Ada Lovelace", "이서연"][index % 3] }],
    state: index % 4 === 0 ? null : "In Bearbeitung",
  },
}));

/**
 * Stands in for a server. The search runs over the record's whole JSON, so ids and even field keys
 * match: "owner" finds every record. An empty search finds all of them too.
 */
const loadRecords: LoadRecords = async ({ search, page }) => {
  await new Promise((resolve) => setTimeout(resolve, 300));
  const found = RECORDS.filter((record) =>
    JSON.stringify(record).toLowerCase().includes(search.toLowerCase()),
  );
  // Pages count from 1 and hold 20: page 3 is slice(40, 60), which yields the last 17 of 57. The
  // total counts all matches, not just this page, so the number of pages can be worked out from
  // it.
  return { records: found.slice((page - 1) * 20, page * 20), total: found.length };
};

function Records() {
  // The mere presence of `picker` in the address opens the dialog at once; its value is not looked
  // at. Later drawings ignore the address.
  const [isOpen, setIsOpen] = useState(new URLSearchParams(location.search).has("picker"));
  // Starts with record-1001 and record-1002, so the button reads "2 linked". Confirming in the
  // picker replaces the whole list.
  const [linked, setLinked] = useState(RECORDS.slice(1, 3));
  return (
    <>
      <Button onClick={() => setIsOpen(true)}>{linked.length} linked</Button>
      <LinkRecordPicker
        open={isOpen}
        onOpenChange={setIsOpen}
        loadRecords={loadRecords}
        selected={linked}
        displayColumns={COLUMNS}
        onConfirm={setLinked}
        onOpenRecord={() => undefined}
      />
    </>
  );
}
