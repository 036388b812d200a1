import { randomBytes } from "node:crypto";
import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { isInside } from "../core/files.ts";
import { sensitiveKindOf } from "../core/guarded.ts";
import type { Grants, Place } from "../files/grants.ts";
import { isSame, type Owner } from "../files/owner.ts";

interface Site extends Owner {
  folder: string;
  /** Whether Norvane has laid the site there: no person has opened it. */
  isOwn?: boolean;
}

/** Folders whose pages show with all that lies beside them. Whoever has a site's key reads this folder and nothing else. */
export function createSites(grants: Pick<Grants, "find">, accountId: () => Promise<string | null>) {
  const sites = new Map<string, Site>();

  return {
    /** Opens a site, and answers its key; nothing for a folder that isn't open to Norvane. */
    async open(owner: Owner, named: string): Promise<string | null> {
      const folder = (await grants.find(owner, named))?.path;
      if (!folder) return null;
      for (const [key, site] of sites) if (site.folder === folder && isSame(site, owner)) return key;
      const key = randomBytes(24).toString("base64url");
      sites.set(key, { ...owner, folder });
      return key;
    },

    /** Opens the site of an app, whose files Norvane keeps. */
    async openOwn(accountId: string, named: string): Promise<string> {
      const folder = await realpath(named);
      for (const [key, site] of sites) if (site.folder === folder && site.accountId === accountId) return key;
      const key = randomBytes(24).toString("base64url");
      sites.set(key, { accountId, organizationId: null, folder, isOwn: true });
      return key;
    },

    async find(key: string, path: string): Promise<Place | null> {
      const site = sites.get(key);
      const steps = path.split("/");
      // a page may send on what it reads, to where its libraries come from
      if (!site || steps.some((step) => step.startsWith(".") || /[\\\0]/.test(step))) return null;
      if (site.accountId !== (await accountId())) return null;
      const file = join(site.folder, ...steps);
      const place = site.isOwn ? await ownPlace(site.folder, file) : await grants.find(site, file);
      // a link may lead elsewhere
      if (!place || !isInside(site.folder, place.path)) return null;
      if (sensitiveKindOf(place.path, homedir(), false)) return null;
      return { root: site.folder, path: place.path };
    },
  };
}

async function ownPlace(root: string, file: string): Promise<Place | null> {
  const path = await realpath(file).catch(() => null);
  return path ? { root, path } : null;
}
