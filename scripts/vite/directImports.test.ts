/*
 * Checks how `direct` rewrites imports, with small lookup functions in place of the packages' real
 * lists.
 */
import { expect, it } from "vitest";
import { direct } from "./directImports.ts";

/**
 * `direct` puts the local name where NAME stands. An undefined result, as for `icons`, leaves the
 * whole import as it was.
 */
const packages = {
  "lucide-react": (name: string) => (name === "XIcon" ? 'NAME from "lucide-react/icons/x"' : undefined),
  "radix-ui": () => '* as NAME from "@radix-ui/react-dialog"',
};

// The second case turns three lines into one and keeps the alias `Primitive`.
it.each([
  ['import { XIcon } from "lucide-react";', 'import XIcon from "lucide-react/icons/x";'],
  [
    'import {\n  Dialog as Primitive,\n} from "radix-ui";',
    'import * as Primitive from "@radix-ui/react-dialog";',
  ],
  // a name that the package has no file for
  ['import { XIcon, icons } from "lucide-react";', 'import { XIcon, icons } from "lucide-react";'],
  ['import { XIcon } from "./icons";', 'import { XIcon } from "./icons";'],
])("%s", (code, expected) => expect(direct(code, packages)).toBe(expected));
