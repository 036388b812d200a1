/*
 * Offers a button that opens a dialog about what the model was sent, in developer builds only. The
 * dialog is mounted just while it is open, so closing it discards its state.
 */
import { Braces } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { IconButton } from "#src/ui/button.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

/**
 * The dialog's module is imported dynamically, which keeps it out of the code that is loaded at
 * the start.
 */
const SnapshotDialog = late(() => import("./snapshotDialog.tsx"));

/** Shows what the model was sent, to whoever works on agents themselves. */
export function SnapshotButton({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const [isOpen, setOpen] = useState(false);
  // Stands below the hooks, since React needs them called in the same order on every render.
  if (!buildEnvironment.BUILD_DEVELOPER) return null;
  return (
    <>
      <IconButton size="small" label={t("llmSnapshot.title", "模型读到的内容")} onClick={() => setOpen(true)}>
        <Braces size={14} />
      </IconButton>
      {isOpen && (
        <LateParts>
          <SnapshotDialog sessionId={sessionId} onClose={() => setOpen(false)} />
        </LateParts>
      )}
    </>
  );
}
