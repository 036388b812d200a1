import { useState } from "react";
import { messageOf } from "#src/bridge/values.ts";
import { saveDiagnosticsFile } from "#src/services/diagnosticsFile.ts";
import { readRendererLog } from "#src/services/log.ts";

/** Stands in the place of the application that didn't start. Its look is part of the page itself, in index.html. */
export function FailedStart() {
  const texts = window.__norvaneBootTexts;
  return (
    <main className="boot-screen">
      <div role="alert">
        <h1>{texts?.failed}</h1>
      </div>
      <button type="button" onClick={() => location.reload()}>
        {texts?.reload}
      </button>
      <StartLog label={texts?.exportLog} />
    </main>
  );
}

/** Made of what is loaded by now: the usual diagnostics need the application, which may be what has failed. */
function StartLog({ label }: { label: string | undefined }) {
  const [outcome, setOutcome] = useState("");
  const save = () =>
    saveDiagnosticsFile(readRendererLog()).then(setOutcome, (error) => setOutcome(messageOf(error)));
  return (
    <>
      <button type="button" className="boot-log" onClick={() => void save()}>
        {label}
      </button>
      {outcome && <p role="alert">{outcome}</p>}
    </>
  );
}
