/*
 * Gives a component two actions: openFile imports a deck from a file that the user picks and opens
 * it in a tab, and save downloads the current deck. Both show a loading message while they work
 * and take it away in a finally block, so it goes after a failure too. Failures of the import or
 * the export end in a toast.
 */
import { use } from "react";
import { useTranslation } from "react-i18next";
import { accounts } from "#src/services/accountsPort.ts";
import { failureText } from "#src/services/failureText.ts";
import { openMade, watchPlace } from "#src/shell/openTab.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { message, toast } from "#src/ui/toast.tsx";
import { useDeck } from "../store/deckScope.tsx";
import { withFilesInside } from "./deckSources.ts";
import { DECK_FILES, importDeck } from "./importDeck.ts";
import { downloadKivslideFile } from "./kivslideFile.ts";

/** Decks from files and back: what is opened gets a tab beside this one. */
export function useDeckFiles() {
  const { t } = useTranslation("kivslide");
  const place = use(PanePlace);
  const { store } = useDeck();

  const open = async (file: File) => {
    const organizationId = accounts().organizationId();
    // Without a pane or an organization nothing happens, and no message appears.
    if (!place || !organizationId) return;
    const waiting = message.loading(t("import.importing"));
    const { spaceId, tabScopeKey } = place;
    // Set up before the import starts, so that it covers the whole wait; openMade gets it
    // afterwards.
    const isStillHere = watchPlace(tabScopeKey);
    try {
      const deck = await importDeck(file, { organizationId, spaceId });
      const tab = { type: "kivslide", id: deck.id, title: deck.name, meta: { spaceId } };
      openMade(tabScopeKey, tab, isStillHere);
    } catch (error) {
      toast.error(failureText(error, t("import.failed")), { title: t("import.failed") });
    } finally {
      waiting.destroy();
    }
  };

  /** Asks for a file; to be called right after a press. */
  const openFile = () => {
    const field = document.createElement("input");
    field.type = "file";
    field.accept = DECK_FILES;
    // The listener has to be there before the click below opens the dialog. The field itself is
    // never put into the page.
    field.addEventListener("change", () => {
      const [file] = field.files ?? [];
      if (file) void open(file);
    });
    field.click();
  };

  /** Saves the deck with its pictures and fonts inside, so that it opens anywhere. */
  const save = async () => {
    // Read at the moment of saving, so the file holds the deck as it is then.
    const { presentation } = store.getState();
    if (!presentation) return;
    const waiting = message.loading(t("export.exporting"));
    try {
      const { presentation: whole, missing } = await withFilesInside(presentation);
      downloadKivslideFile(whole);
      // The download has already been started here: missing files change only the message, not
      // whether the deck is saved.
      if (missing > 0) toast.warning(t("export.missingMedia", { count: missing }));
      else toast.success(t("export.success"), { description: t("kivdoc:exportSavedByBrowser") });
    } catch (error) {
      toast.error(failureText(error, t("export.failed")));
    } finally {
      waiting.destroy();
    }
  };
  return { openFile, save };
}
