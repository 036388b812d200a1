/*
 * Shows what a reader moves through: a sidebar, a toolbar, a hover card, a palette of commands and
 * a very long list. The current task and the toolbar's marks are state in Navigation. It also
 * registers two shortcuts, while Palette reads the registered ones through its own hook, so no
 * props pass between the two. The shortcuts are therefore registered by drawing this section, not
 * by loading the module.
 */
import {
  Archive,
  ArrowUpDown,
  Bold,
  ChevronDown,
  CirclePause,
  Italic,
  Link,
  List,
  ListOrdered,
  Pin,
  Plus,
  Quote,
  Share2,
  SquarePen,
  Strikethrough,
} from "lucide-react";
import { useState } from "react";
import { UserAvatar } from "../../avatar.tsx";
import { Button, IconButton } from "../../button.tsx";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "../../command.tsx";
import { HoverCard } from "../../hoverCard.tsx";
import { Keys } from "../../keys.tsx";
import { Spinner } from "../../progress.tsx";
import { useShortcut, useShortcuts } from "../../shortcuts.ts";
import { SidebarDock } from "../../sidebarDock.tsx";
import { SidebarHeading, SidebarRow } from "../../sidebarRow.tsx";
import { toast } from "../../toast.tsx";
import { Toolbar } from "../../toolbar.tsx";
import { VirtualList } from "../../virtualList.tsx";
import { Example } from "../example.tsx";

export const title = "Navigation and lists";

/**
 * Each text is also the row's key and is compared with the current task, so the texts have to
 * differ.
 */
const TASKS = [
  "Discounted invoices a cent off",
  "Add the VAT rates for 2027",
  "Datenschutz-Folgenabschätzung",
  "对账",
];
/**
 * Looked up by the task's index. There are two signs for four tasks, so the third and fourth rows
 * get undefined and show how a row looks without one.
 */
const SIGNS = [<Spinner key="runs" />, <CirclePause key="waits" className="text-warning-mark" />];
/**
 * Built once for the module, since 100,000 strings are too many to make anew with each drawing.
 * The list uses the text itself as the key of a row, which works because the number makes each one
 * unique.
 */
const MANY = Array.from({ length: 100_000 }, (_, index) => `Entry ${index + 1}`);

export default function Navigation() {
  // Holds the task's text, not its index. The row with the same text is the active one.
  const [current, setCurrent] = useState(TASKS[0]);
  // The labels of the marks that are switched on. Bold starts on, so the toolbar shows a checked
  // entry at once.
  const [marks, setMarks] = useState<string[]>(["Bold"]);
  // Removes the name if it is there and appends it if not: from ["Bold"], Italic gives ["Bold",
  // "Italic"], and Bold then leaves ["Italic"]. The new array is needed for React to notice the
  // change.
  const toggle = (name: string) =>
    setMarks(marks.includes(name) ? marks.filter((other) => other !== name) : [...marks, name]);
  // Makes a toolbar entry that can be switched on and off. It is called during each drawing, so
  // `checked` follows the marks. The label doubles as the name kept in the marks, so two entries
  // with one label would switch together. The toolbar's other entries have a fixed state or none.
  const mark = (label: string, icon: React.ReactNode, shortcut?: string) => ({
    label,
    icon,
    shortcut,
    checked: marks.includes(label),
    onSelect: () => toggle(label),
  });
  // The id has to differ from that of other shortcuts, as Palette uses it for the key of its row.
  useShortcut({
    id: "gallery.newTask",
    keys: "Mod+Shift+Y",
    // A function, so the text is asked for when the palette is drawn and not fixed at
    // registration.
    label: () => "New task",
    // The void drops what toast returns, so that run gives back nothing.
    run: () => void toast({ title: "New task" }),
  });
  // A single key without a modifier, against the combination above, so the palette has both forms
  // to draw.
  useShortcut({
    id: "gallery.rename",
    keys: "F2",
    label: () => "Rename",
    run: () => void toast({ title: "Rename" }),
  });
  return (
    <>
      <Example name="Sidebar">
        <div className="flex w-64 flex-col bg-background p-2">
          <SidebarRow
            label="New task"
            leading={<SquarePen className="text-mark" />}
            trailing={<Keys>Mod+N</Keys>}
            onClick={() => {}}
          />
          <SidebarHeading
            actions={
              <>
                <IconButton size="small" label="Sort">
                  <ArrowUpDown size={14} />
                </IconButton>
                <IconButton size="small" label="New">
                  <Plus size={14} />
                </IconButton>
              </>
            }
          >
            Workspaces
          </SidebarHeading>
          <SidebarRow heading label="Billing service" leading={<ChevronDown />} onClick={() => {}} />
          {TASKS.map((task, index) => (
            <SidebarRow
              key={task}
              label={task}
              leading={SIGNS[index]}
              trailing={`${index + 1}h`}
              active={task === current}
              onClick={() => setCurrent(task)}
              actions={
                <>
                  <IconButton size="small" label={`Pin ${task}`}>
                    <Pin size={14} />
                  </IconButton>
                  <IconButton size="small" label={`Archive ${task}`}>
                    <Archive size={14} />
                  </IconButton>
                </>
              }
            />
          ))}
          <SidebarRow disabled label="Not now" onClick={() => {}} />
          <SidebarDock label="Open now" count={2} foldedKey="gallery-dock-folded" className="max-h-40">
            <SidebarRow label="Roadmap" onClick={() => {}} />
            <SidebarRow label="Minutes" onClick={() => {}} />
          </SidebarDock>
        </div>
      </Example>
      <Example name="Toolbar">
        <div className="w-[520px] max-w-full resize-x overflow-hidden rounded-card border border-line p-1">
          <Toolbar
            aria-label="Format"
            entries={[
              {
                label: "Text",
                entries: [
                  { label: "Heading", checked: false, exclusive: true },
                  { label: "Text", checked: true, exclusive: true },
                ],
              },
              "separator",
              mark("Bold", <Bold size={16} />, "Mod+B"),
              mark("Italic", <Italic size={16} />, "Mod+I"),
              mark("Struck", <Strikethrough size={16} />),
              "separator",
              { label: "Link", icon: <Link size={16} />, shortcut: "Mod+K" },
              { label: "List", icon: <List size={16} /> },
              { label: "Numbers", icon: <ListOrdered size={16} /> },
              { label: "Quote", icon: <Quote size={16} />, disabled: true },
              { label: "Share", icon: <Share2 size={16} />, showLabel: true },
            ]}
          />
        </div>
      </Example>
      <Example name="Hover card">
        <HoverCard
          content={
            <div className="flex items-center gap-3">
              <UserAvatar name="Ada Lovelace" size={40} decorative />
              <div>
                <div className="font-semibold">Ada Lovelace</div>
                <div className="text-sm text-muted">ada@example.com</div>
              </div>
            </div>
          }
        >
          <Button variant="link">Ada Lovelace</Button>
        </HoverCard>
      </Example>
      <Example name="Shortcuts, as a palette lists them">
        <Palette />
      </Example>
      <Example name="100,000 rows">
        <VirtualList
          items={MANY}
          keyOf={(name) => name}
          rowHeight={28}
          aria-label="Many"
          className="h-60 w-64 border border-line"
        >
          {(name) => <SidebarRow label={name} onClick={() => {}} />}
        </VirtualList>
      </Example>
    </>
  );
}

/**
 * Lists the registered shortcuts as commands that can be searched and run. One without a label is
 * left out, since it would have no text to show. `keys` may be missing, one combination or
 * several: wrapping and flattening makes a list of each, and the slice keeps the first. "F2"
 * becomes ["F2"], and a missing value becomes an empty list, so that no key is drawn.
 */
function Palette() {
  // Takes whatever is registered, not just the two from this section, so a shortcut added
  // elsewhere in the page can appear here too.
  const shortcuts = useShortcuts();
  return (
    <Command label="Commands" className="w-72 rounded-card border border-line">
      <CommandInput placeholder="Search commands" />
      <CommandList>
        <CommandEmpty>Nothing found</CommandEmpty>
        {shortcuts.map(
          ({ id, label, keys = [], run }) =>
            label && (
              <CommandItem key={id} onSelect={() => run()}>
                <span className="flex-1">{label()}</span>
                {[keys]
                  .flat()
                  .slice(0, 1)
                  .map((combination) => (
                    <span key={combination} className="text-xs text-faint">
                      <Keys>{combination}</Keys>
                    </span>
                  ))}
              </CommandItem>
            ),
        )}
      </CommandList>
    </Command>
  );
}
