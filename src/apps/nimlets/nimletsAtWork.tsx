/*
 * Keeps background scripts running outside the panel and puts the open question from the store to
 * the person. Workspaces come from the open panels and the shown pages; each gets its own group of
 * hidden frames, filled from its installed instances.
 */
import { useTranslation } from "react-i18next";
import { isAtWork, isOnSites } from "#protocol/api/nimlet.ts";
import { useShownPagesStore } from "#src/browser/webPanels.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useNimletInstances } from "./instances.ts";
import { NimletSandboxView } from "./nimletSandboxView.tsx";
import { useNimletStore } from "./useNimletStore.ts";

/** What works behind the panels: background scripts, and questions to the person. */
export default function NimletsAtWork() {
  const openPanels = useNimletStore((state) => state.openPanels);
  const pages = useShownPagesStore();
  const shown = Object.values(pages).filter((page) => page !== undefined);
  // A set, so a workspace with both an open panel and a shown page gets one group. Pages without a
  // workspace add nothing.
  const spaces = new Set([...openPanels, ...shown.flatMap(({ spaceId }) => spaceId ?? [])]);
  return (
    <>
      {[...spaces].map((spaceId) => (
        <Backgrounds
          key={spaceId}
          spaceId={spaceId}
          isPanelOpen={openPanels.includes(spaceId)}
          urls={shown.flatMap((page) => (page.spaceId === spaceId ? page.url : []))}
        />
      ))}
      <Question />
    </>
  );
}

interface BackgroundsProps {
  spaceId: string;
  isPanelOpen: boolean;
  urls: readonly string[];
}

function Backgrounds({ spaceId, isPanelOpen, urls }: BackgroundsProps) {
  const { data: instances = [] } = useNimletInstances(spaceId);
  // An open panel is enough for a background script to run; otherwise one of its sites must be
  // shown in this workspace. When neither holds any longer, its frame is unmounted and the script
  // ends.
  const working = instances.filter(
    (instance) =>
      isAtWork(instance) &&
      instance.nimlet.background_script.trim() !== "" &&
      (isPanelOpen || urls.some((url) => isOnSites(url, instance.nimlet.sites))),
  );
  // The frames must stay mounted to run, but take no space, focus or clicks.
  return (
    <div aria-hidden inert className="pointer-events-none fixed size-0 overflow-hidden">
      {working.map((instance) => (
        <NimletSandboxView key={instance.id} instance={instance} part="background" />
      ))}
    </div>
  );
}

function Question() {
  const { t } = useTranslation("nimlets");
  const question = useNimletStore((state) => state.question);
  // The dialog is rendered without a question too, only closed, hence the empty words.
  const words = { nimlet: question?.nimletName ?? "", name: question?.name ?? "" };
  // Closing the dialog answers no, so the one who asked isn't left waiting.
  return (
    <ConfirmDialog
      open={question !== null}
      onOpenChange={(isOpen) => isOpen || question?.answer(false)}
      title={
        question?.kind === "automations"
          ? t("ask.automation", "让「{{nimlet}}」启动自动化「{{name}}」？", words)
          : t("ask.table", "让「{{nimlet}}」写入表格「{{name}}」？", words)
      }
      description={t("ask.hint", "之后不再询问。你可以在 Nimlet 面板中随时收回。")}
      confirmText={t("ask.allow", "允许")}
      onConfirm={() => question?.answer(true)}
    />
  );
}
