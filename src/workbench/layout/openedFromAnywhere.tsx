/*
 * Mounts the dialogs and panels that belong to no single page, side by side and without any props.
 * Since nothing is passed down from here, each has to learn from elsewhere when to open and with
 * what. The onboarding tour is the exception in loading: its module is imported separately from
 * the static imports above.
 */
import { GlobalAgentSettingsSheetHost } from "#src/agents/agentSettingsSheetHost.tsx";
import { NimletsHost } from "#src/apps/nimletsHost.tsx";
import { TrackerDialogHost } from "#src/automations/trackerDialogHost.tsx";
import { ImportFloatPanelHost } from "#src/chat/sessions/importFloatPanelHost.tsx";
import { ShareSessionHost } from "#src/chat/sessions/shareSession.tsx";
import { ResourceLightbox } from "#src/files/resourceLightbox.tsx";
import { SendToHost } from "#src/im/sendToHost.tsx";
import { CreateSiteDialogHost } from "#src/resources/createSiteDialogHost.tsx";
import { FeishuImportHost } from "#src/resources/feishuImport.tsx";
import { ReadersQuestion } from "#src/resources/readersQuestion.tsx";
import { AccessRequestDialog } from "#src/sharing/accessRequestDialog.tsx";
import { ShareDialogHost } from "#src/sharing/shareDialogHost.tsx";
import { CreateSpaceDialogHost } from "#src/spaces/createSpaceDialogHost.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { DirtyExitConfirmHost } from "./dirtyExitConfirmHost.tsx";

/**
 * The module offers the tour as a named export, while a lazily loaded component is expected under
 * default, hence the renaming. Renaming the export over there has to be followed here.
 */
const OnboardingTour = late(async () => ({
  default: (await import("#src/organization/onboardingTour.tsx")).NewUserOrganizationOnboardingLayer,
}));

/** Dialogs and panels that any room may ask for. They load behind the window that they lie over. */
export default function OpenedFromAnywhere() {
  // LateParts surrounds the tour alone, so the hosts before it don't depend on its loading.
  return (
    <>
      <ResourceLightbox />
      <ImportFloatPanelHost />
      <FeishuImportHost />
      <CreateSiteDialogHost />
      <ShareDialogHost />
      <ReadersQuestion />
      <SendToHost />
      <ShareSessionHost />
      <TrackerDialogHost />
      <NimletsHost />
      <AccessRequestDialog />
      <CreateSpaceDialogHost />
      <GlobalAgentSettingsSheetHost />
      <DirtyExitConfirmHost />
      <LateParts>
        <OnboardingTour />
      </LateParts>
    </>
  );
}
