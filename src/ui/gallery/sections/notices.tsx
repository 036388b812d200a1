/*
 * Puts the notices, empty states and error boundaries of the interface next to each other with
 * fixed sample texts in German, Chinese and English. Nothing here reacts to real data: the buttons
 * carry no handlers, and the module's crash and reload callbacks are stubs. The failure examples
 * are real failures, since the component at the end throws while it renders and the boundary
 * around it has to catch that. Each one sits in a box of fixed size, so the fallback is seen in
 * the space a region or panel would give it.
 */
import { Rocket } from "lucide-react";
import { useState } from "react";
import { Button } from "../../button.tsx";
import { EmptyState } from "../../emptyState.tsx";
import { ErrorBoundary } from "../../errorBoundary.tsx";
import { type NoticeTone, StatusNotice } from "../../notices.tsx";
import { ModuleErrorBoundary, PanelErrorBoundary } from "../../panelErrorBoundary.tsx";
import { Example } from "../example.tsx";

export const title = "Notices and failures";

/**
 * The tones appear in this order, each also serving as the React key, so none may stand here
 * twice. The type rejects a misspelt tone, but a tone added to the union later has to be added
 * here by hand.
 */
const TONES: NoticeTone[] = ["info", "success", "warning", "danger"];

export default function Notices() {
  return (
    <>
      <Example name="Status notice">
        <div className="flex w-full max-w-xl flex-col gap-2">
          {TONES.map((tone) => (
            <StatusNotice
              key={tone}
              tone={tone}
              title="Die Synchronisierung wurde unterbrochen"
              description="Änderungen bleiben auf diesem Gerät und werden übertragen, sobald die Verbindung wieder steht."
              actions={<Button size="small">Erneut versuchen</Button>}
            />
          ))}
          <StatusNotice size="sm" description="已保存" />
          <StatusNotice icon={false} tone="warning" description="没有图标" />
        </div>
      </Example>
      <Example name="Empty state">
        <EmptyState
          icon="inbox"
          title="还没有文档"
          description="新建一个文档，或把文件拖到这里。"
          action={<Button variant="primary">新建文档</Button>}
          className="w-64"
        />
        <EmptyState
          icon="search"
          size="sm"
          title="Keine Treffer"
          description="Für diese Suche gibt es in keinem Arbeitsbereich ein Ergebnis."
          className="w-56"
        />
        <EmptyState
          icon={<Rocket />}
          layout="card"
          align="start"
          tone="accent"
          title="Bring your team"
          description="Share spaces, documents and agents with the people you work with."
          action={<Button size="small">Invite</Button>}
          className="w-64"
        />
        <EmptyState icon="clock" layout="card" tone="warning" title="Expired" className="w-40" />
      </Example>
      <Example name="Error boundary">
        <div className="h-44 w-80 rounded-card border border-line">
          <ErrorBoundary variant="region">
            <Broken />
          </ErrorBoundary>
        </div>
      </Example>
      <Example name="Panel, module">
        <div className="h-52 w-72 rounded-card border border-line">
          <PanelErrorBoundary name="page-list" displayName="Seitenliste">
            <Broken />
          </PanelErrorBoundary>
        </div>
        <div className="h-52 w-72 rounded-card border border-line">
          <ModuleErrorBoundary
            moduleName="Slides"
            onCrash={async () => ({ saved: true })}
            onReload={() => undefined}
          >
            <Broken />
          </ModuleErrorBoundary>
        </div>
      </Example>
    </>
  );
}

/**
 * Fails on every render, so a boundary that tries its children again catches the same error again.
 * It needs a boundary above it wherever it is used. The return type `never` still fits a JSX
 * component, because `never` is assignable to anything.
 */
function Broken(): never {
  // No setter is taken, so the text stays the same for every attempt to render.
  const [message] = useState(
    "Cannot read properties of undefined (reading 'elements' of a page that is gone)",
  );
  // Thrown during rendering on purpose: React's error boundaries catch that, but not what is
  // thrown in an event handler.
  throw new TypeError(message);
}
