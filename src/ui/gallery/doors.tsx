/*
 * Shows a searchable list of the modules one folder up and what each exports. The sources are read
 * as text and parsed once, when the module loads; Doors only filters the result as somebody types.
 * Exports with a doc comment get a line each, and the others follow as a list of names.
 */
import { useState } from "react";
import { Input } from "../input.tsx";

interface Offer {
  name: string;
  /** The comment of the offer in its source. */
  purpose: string;
}

/**
 * Vite resolves this at build time: with ?raw and eager the sources are plain strings, there
 * without waiting.
 */
const sources = import.meta.glob<string>(["../*.{ts,tsx}", "!../*.test.*"], {
  query: "?raw",
  import: "default",
  eager: true,
});

const doors = Object.entries(sources).map(([path, source]) => ({
  file: path.slice("../".length),
  offers: offersOf(source),
}));

/** Leads whoever looks for a control or a helper to its file. The files themselves say what they offer. */
export function Doors() {
  const [search, setSearch] = useState("");
  // Searching the JSON text covers file names, export names and comments at once. An empty search
  // matches every file.
  const found = doors.filter((door) => JSON.stringify(door).toLowerCase().includes(search.toLowerCase()));
  return (
    <>
      <Input
        type="search"
        aria-label="Find"
        placeholder="date, menu, focus…"
        value={search}
        onChange={({ target }) => setSearch(target.value)}
        boxClassName="mb-3 w-72"
      />
      <dl>
        {found.map(({ file, offers }) => (
          <div key={file} className="grid grid-cols-[180px_1fr] gap-4 border-t border-line py-2">
            <dt className="font-mono text-sm">{file}</dt>
            <dd>
              {offers
                .filter(({ purpose }) => purpose)
                .map(({ name, purpose }) => (
                  <p key={name}>
                    <b className="font-semibold">{name}</b> <span className="text-muted">{purpose}</span>
                  </p>
                ))}
              {offers.flatMap(({ name, purpose }) => (purpose ? [] : name)).join(", ")}
            </dd>
          </div>
        ))}
      </dl>
    </>
  );
}

function offersOf(source: string): Offer[] {
  // The lookahead stops a comment at its own end, so only one directly above the export is taken.
  // Exported types and interfaces don't match.
  const own = source.matchAll(
    /(?:\/\*\*((?:(?!\*\/)[^])*)\*\/\n)?export (?:async )?(?:function|const|class) (\w+)/g,
  );
  // Names in export lists have no comment here, so they get an empty purpose.
  const passedOn = source.matchAll(/^export \{([^}]*)\}/gm);
  return [
    ...[...own].map(([, comment = "", name = ""]) => ({ name, purpose: comment.replace(/\s+(\* )?/g, " ") })),
    ...[...passedOn]
      .flatMap(([, names = ""]) => names.split(",").map((name) => name.trim()))
      .filter((name) => name && !name.startsWith("type "))
      .map((name) => ({ name, purpose: "" })),
  ];
}
