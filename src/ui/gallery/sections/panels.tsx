import { FileText, Layers, MousePointer2, Plus, Settings2, Sparkles, ZoomIn, ZoomOut } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../button.tsx";
import { CapsuleButton, CapsuleLabel } from "../../capsules.tsx";
import { Chip, ChipTabBar } from "../../chips.tsx";
import { FloatingPanel } from "../../floatingPanel.tsx";
import { MeterBar } from "../../meter.tsx";
import { Spinner } from "../../progress.tsx";
import { SectionPanel } from "../../sectionPanel.tsx";
import { ViewTypeIcon } from "../../viewTypeIcon.tsx";
import { Example } from "../example.tsx";

export const title = "Panels";

const TABS = [
  { id: "edit", label: "属性", icon: <MousePointer2 size={16} /> },
  { id: "insert", label: "插入", icon: <Plus size={16} /> },
  { id: "animation", label: "动画", icon: <Sparkles size={16} /> },
] as const;
const CHIPS = ["All", "Dokumentationen", "表格", "Präsentationsvorlagen", "图"];

export default function Panels() {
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
      <Example name="Floating panel">
        <Tools unified={false} />
        <Tools unified />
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
              colorIndex={index}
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

function Tools({ unified }: { unified: boolean }) {
  const [tab, setTab] = useState<string | null>("edit");
  const [showsLayers, setShowsLayers] = useState(true);
  const toggleLayers = () => setShowsLayers(!showsLayers);
  return (
    <div className="h-96 w-80 rounded-card bg-sunken p-2">
      <FloatingPanel
        tabs={TABS}
        activeTab={tab}
        onTabChange={setTab}
        title={TABS.find(({ id }) => id === tab)?.label}
        unifyPanelSurface={unified}
        capsuleBeforeFooter={
          <CapsuleButton aria-label="图层" isActive={showsLayers} onClick={toggleLayers}>
            <Layers size={16} />
          </CapsuleButton>
        }
        capsuleFooter={
          <>
            <CapsuleButton compact aria-label="Zoom in">
              <ZoomIn size={15} />
            </CapsuleButton>
            <CapsuleLabel>100%</CapsuleLabel>
            <CapsuleButton compact aria-label="Zoom out">
              <ZoomOut size={15} />
            </CapsuleButton>
          </>
        }
        secondaryPanels={
          showsLayers
            ? [
                {
                  id: "layers",
                  title: "图层",
                  content: <div className="p-3 pt-0 text-muted">Rechteck 1</div>,
                  onClose: toggleLayers,
                  resizable: true,
                  minHeight: 100,
                  height: tab ? 140 : undefined,
                },
              ]
            : []
        }
      >
        <div className="p-3 pt-0 text-muted">Breite, Höhe und Drehung des gewählten Elements</div>
      </FloatingPanel>
    </div>
  );
}
