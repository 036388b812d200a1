/*
 * Offers one button for each kind of toast, including one with an action and one that follows a
 * piece of work. The buttons only send messages; the gallery draws them through its ToastHost,
 * outside this section.
 */
import { Button } from "../../button.tsx";
import { runWithLoadingMessage, toast, ToastAction } from "../../toast.tsx";
import { Example } from "../example.tsx";

export const title = "Toasts";

/**
 * setTimeout hands its third argument to resolve, so the promise yields "report.pdf" after two
 * seconds. It never rejects.
 */
const inAWhile = () => new Promise<string>((resolve) => setTimeout(resolve, 2000, "report.pdf"));

export default function Toasts() {
  return (
    <Example name="Kinds">
      <Button onClick={() => toast({ title: "已复制链接" })}>Neutral</Button>
      <Button
        onClick={() => toast.success("Änderungen gespeichert", { description: "Alle Mitglieder sehen sie." })}
      >
        Success
      </Button>
      <Button onClick={() => toast.warning("Speicherplatz wird knapp", { duration: 10_000 })}>Warning</Button>
      <Button
        onClick={() =>
          toast({
            title: "Die Datei konnte nicht hochgeladen werden",
            description:
              "Keine Verbindung zum Server: https://example.com/a/very/long/address/that/has/to/wrap/somewhere",
            variant: "destructive",
            action: <ToastAction onClick={() => toast.info("Again")}>Erneut versuchen</ToastAction>,
          })
        }
      >
        Failure with action
      </Button>
      <Button
        onClick={() =>
          runWithLoadingMessage(inAWhile, {
            loading: "Exporting…",
            // Gets the result of the work, here giving "Saved as report.pdf".
            success: (file) => `Saved as ${file}`,
            error: "The export failed",
          })
        }
      >
        Following work
      </Button>
    </Example>
  );
}
