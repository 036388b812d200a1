/*
 * Shows the parts that side panels are built from: folding sections, a lower panel with the
 * capsule buttons beside it, chips, chip tabs, meters and view type icons. Only two things here
 * have state, the chosen chip tab and whether the lower panel is open; the other callbacks are
 * empty. Long German labels stand next to short Chinese ones in boxes of fixed width, so it shows
 * how each part deals with text that doesn't fit.
 */
import { FileText, Layers, Settings2, ZoomIn, ZoomOut } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../button.tsx";
import { CapsuleButton, CapsuleLabel } from "../../capsules.tsx";
import { Chip, ChipTabBar } from "../../chips.tsx";
import { LowerPanel } from "../../lowerPanel.tsx";
import { MeterBar } from "../../meter.tsx";
import { Spinner } from "../../progress.tsx";
import { SectionPanel } from "../../sectionPanel.tsx";
import { ViewTypeIcon } from "../../viewTypeIcon.tsx";
import { Example } from "../example.tsx";

export const title = "Panels";

/**
 * Each string is the value, the label and so the identity of a tab, which is why they have to be
 * distinct. "All" is compared by its text below to get an icon, and it is also the initial choice,
 * so renaming it means changing all three places.
 */
const CHIPS = ["All", "Dokumentationen", "表格", "Präsentationsvorlagen", "图"];

/**
 * The first five meters get their numbers from the index: 80 - index * 14 gives 80, 66, 52, 38 and
 * 24, used for both the bar and its label. A sixth and more would go on falling, and index 6 would
 * already be below zero. The three threshold meters take 40, 85 and 97 of 100, one value for each
 * bar, and have only an `aria-label` for a name.
 */
export default function Panels() {
  // Has to equal one of the tab values for a tab to be shown as chosen; the tab bar reports a new
  // choice through the setter.
  const [chip, setChip] = useState("All");
  return (
    <>
      <Example name="Sections">
        <div className="w-64">
          <SectionPanel title="Layers" count={3} onAdd={() => undefined} storageKey="gallery-layers">
            <div className="h-16 rounded-card border border-line bg-surface" />
          </SectionPanel>
          <SectionPanel
            title="Eingebettete Datenquellen und Verknüpfungen"
            defaultCollapsed
            actions={
              <IconButton label="Settings" size="small">
                <Settings2 size={14} />
              </IconButton>
            }
          >
            <div className="h-16 rounded-card border border-line bg-surface" />
          </SectionPanel>
          <SectionPanel title="样式">
            <div className="h-10 rounded-card border border-line bg-surface" />
          </SectionPanel>
        </div>
      </Example>
      <Example name="Lower panel and its buttons">
        <Layering />
      </Example>
      <Example name="Chips">
        <Chip label="invoice.ts" icon={<FileText />} onPress={() => {}} />
        <Chip
          label="Kostenvoranschlag_Dachsanierung_Endfassung.pdf"
          icon={<FileText />}
          onRemove={() => {}}
        />
        <Chip label="报表.xlsx" icon={<Spinner size={14} />} trailing="42%" />
      </Example>
      <Example name="Chip tabs">
        <div className="w-80">
          <ChipTabBar
            ariaLabel="Kinds"
            items={CHIPS.map((value) => ({
              value,
              label: value,
              Icon: value === "All" ? Layers : undefined,
            }))}
            value={chip}
            onValueChange={setChip}
          />
        </div>
      </Example>
      <Example name="Meters">
        <div className="flex w-full max-w-md flex-col gap-2">
          {[0, 1, 2, 3, 4].map((index) => (
            <MeterBar
              key={index}
              label={index === 3 ? "Präsentationen und Vorlagen" : "文档"}
              value={80 - index * 14}
              max={100}
              valueLabel={`${80 - index * 14} / 100 GB`}
            />
          ))}
          {[40, 85, 97].map((value) => (
            <MeterBar key={value} aria-label="Storage" value={value} max={100} variant="threshold" />
          ))}
        </div>
      </Example>
      <Example name="View types">
        {["grid", "kanban", "calendar", "gallery", "form", "flashcard"].map((type) => (
          <ViewTypeIcon key={type} type={type} size={16} />
        ))}
      </Example>
    </>
  );
}

/**
 * A panel at the bottom of a column and the button that toggles it. Both ways of closing, the
 * panel's own and the capsule button, end in the same state, so the button's active look can't
 * drift from what is shown. The text above has `flex-1` and takes the room that the panel frees.
 */
function Layering() {
  // While this is false the panel isn't rendered at all, so anything it kept in its own state is
  // gone when it opens again.
  const [isOpen, setIsOpen] = useState(true);
  return (
    <div className="flex h-72 gap-2">
      <div className="flex w-64 flex-col divide-y divide-line rounded-card border border-line bg-raised">
        <div className="flex-1 p-3 text-muted">Breite, Höhe und Drehung des gewählten Elements</div>
        {isOpen && (
          <LowerPanel title="图层" onClose={() => setIsOpen(false)} minHeight={100} height={140}>
            <div className="p-3 pt-0 text-muted">Rechteck 1</div>
          </LowerPanel>
        )}
      </div>
      <div className="flex flex-col gap-1">
        <CapsuleButton aria-label="图层" isActive={isOpen} onClick={() => setIsOpen(!isOpen)}>
          <Layers size={16} />
        </CapsuleButton>
        <CapsuleButton compact aria-label="Zoom in">
          <ZoomIn size={15} />
        </CapsuleButton>
        <CapsuleLabel>100%</CapsuleLabel>
        <CapsuleButton compact aria-label="Zoom out">
          <ZoomOut size={15} />
        </CapsuleButton>
      </div>
    </div>
  );
}
