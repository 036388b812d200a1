import { useRef, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { DocumentBody } from "../editor/documentBody.tsx";
import { DocumentNavigation } from "../editor/documentNavigation.tsx";
import { DocumentPortals, type DocumentSession } from "../session/session.ts";
import { useDocumentSession } from "../session/useDocumentSession.ts";

export interface KivdocPanelAppProps {
  appId?: string;
  spaceId?: string | null;
  documentId: string;
  isPaneActive?: boolean;
  isVisible?: boolean;
  isReadonly?: boolean;
  /** By default the one in which the workbench acts. */
  organizationIdOverride?: string | null;
  focusTitle?: boolean;
  initialShowVersionHistory?: boolean;
}

/** A document in a pane. */
export function KivdocPanelApp({ documentId, organizationIdOverride }: KivdocPanelAppProps) {
  const current = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const session = useDocumentSession(documentId, organizationIdOverride ?? current);
  return session ? <OpenDocument session={session} /> : null;
}

function OpenDocument({ session }: { session: DocumentSession }) {
  const { t } = useTranslation("kivdoc");
  const { status, failure, generation, document, saveMessage } = useStore(session.store);
  const scroller = useRef<HTMLDivElement>(null);
  if (status === "loading") return null;
  if (status !== "ready")
    return (
      <EmptyState
        className="h-full justify-center"
        icon="file"
        title={failure}
        action={<Button onClick={() => session.retry()}>{t("retry", "重试")}</Button>}
      />
    );
  return (
    <div className="relative h-full bg-surface">
      <div ref={scroller} className="relative h-full overflow-auto">
        <div className="mx-auto max-w-[720px] py-12">
          <p className="h-5 text-sm text-muted">{saveMessage}</p>
          <h1 className="mb-4 text-2xl font-semibold">{document?.title}</h1>
          <DocumentBody
            key={generation}
            editor={session.editor}
            element={session.element}
            scrollerRef={scroller}
          />
        </div>
      </div>
      <DocumentNavigation key={generation} editor={session.editor} scrollerRef={scroller} />
      <DocumentPortals key={`portals ${generation}`} portals={session.portals} />
    </div>
  );
}
