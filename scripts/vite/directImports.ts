import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type { Plugin } from "vite";

/**
 * `lucide-react` and `radix-ui` are each one module that imports every icon and control. Whatever any room uses of
 * them would be loaded before the sign-in. With this each file imports its own icons and controls alone:
 *
 *     import { X } from "lucide-react"  →  import X from "lucide-react/icons/x"
 */
export function directImports(): Plugin {
  const packages: Record<string, (name: string) => string | undefined> = {
    "lucide-react": icons(),
    "radix-ui": (name) =>
      /^[A-Z]/.test(name) ? `* as NAME from "@radix-ui/react-${inWords(name)}"` : undefined,
  };
  return {
    name: "norvane-direct-imports",
    apply: "build",
    transform(code, id) {
      if (id.includes("node_modules") || !/from\s*["'](lucide-react|radix-ui)["']/.test(code)) return null;
      return { code: direct(code, packages), map: null };
    },
  };
}

export function direct(code: string, packages: Record<string, (name: string) => string | undefined>): string {
  return code.replace(
    /import\s*\{([^}]*)\}\s*from\s*["'](lucide-react|radix-ui)["'];?/g,
    (whole, names: string, source: string) => {
      const lines = names
        .split(",")
        .map((entry) => entry.trim())
        .filter(Boolean)
        .map((entry) => {
          const [name = "", local = name] = entry.split(/\s+as\s+/);
          return packages[source]!(name)?.replace("NAME", local);
        });
      // one line, so that what stands below keeps its place
      return lines.includes(undefined) ? whole : lines.map((line) => `import ${line};`).join(" ");
    },
  );
}

/** The package's own list tells in which file each icon lies; many have several names. */
function icons(): (name: string) => string | undefined {
  let fileOf: Map<string, string> | undefined;
  return (name) => {
    fileOf ??= readIcons();
    const file = fileOf.get(name);
    return file && `NAME from "lucide-react/icons/${file}"`;
  };
}

function readIcons(): Map<string, string> {
  const main = createRequire(import.meta.url).resolve("lucide-react");
  const list = readFileSync(join(dirname(main), "../esm/lucide-react.mjs"), "utf8");
  const fileOf = new Map<string, string>();
  for (const [, names = "", file = ""] of list.matchAll(
    /export \{([^}]*)\} from '\.\/icons\/([\w-]+)\.mjs'/g,
  ))
    for (const [, name = ""] of names.matchAll(/default as (\w+)/g)) fileOf.set(name, file);
  return fileOf;
}

const inWords = (name: string) => name.replace(/(?<=.)(?=[A-Z])/g, "-").toLowerCase();
