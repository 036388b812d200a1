/*
 * Lets the person choose which folders and local ports a connector's program may reach. Folder
 * ticks are drawn from connection.reach and saved at once, while ports are typed into a local
 * draft that is saved on blur, on Enter and when the section unmounts. Both go through save, which
 * always sends a complete reach.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { McpConnection, McpReach } from "#protocol/connectors/records.ts";
import { norvane } from "#src/bridge/host.ts";
import { Checkbox } from "#src/ui/choice.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { localMcp } from "../data/queries.ts";
import { runManagedAction } from "../flow/actions.ts";

const NOTHING: McpReach = { folders: [], ports: [] };

/** What of the person's own a connector's program reaches: nothing, unless they tick it here. */
export function ReachSection({ connection, disabled }: { connection: McpConnection; disabled: boolean }) {
  const { t } = useTranslation("space");
  const reach = connection.reach ?? NOTHING;
  // Read once, at mount: later changes to the connection do not alter the field, so the parent has
  // to key this section by connection.
  const [ports, setPorts] = useState(reach.ports.join(", "));
  const { data: folders = [] } = useQuery({
    queryKey: ["connectors", "folders"],
    queryFn: async () => {
      // Without a host or its folder list there is nothing to offer, and the folder box stays out.
      const known = (await norvane()?.folders?.list?.()) ?? [];
      // Keeps allowed folders, once each and sorted: "/b", "/a", "/b" and a "/c" that is not
      // allowed give "/a", "/b".
      return [...new Set(known.filter(({ isAllowed }) => isAllowed).map(({ folder }) => folder))].sort();
    },
  });
  // Fills in the part that did not change: saving ports [5432] sends the present folders along
  // with them.
  const save = (next: Partial<McpReach>) =>
    runManagedAction(`edit:${connection.id}`, () =>
      localMcp().setReach(connection.id, { ...reach, ...next }),
    );
  // "5432, abc 80" gives [5432, 80], since "abc" becomes NaN and NaN > 0 is false. An empty field
  // splits into one empty string, which counts as 0 and drops out, leaving no ports.
  const readPorts = () =>
    ports
      .split(/[\s,，、]+/)
      .map(Number)
      .filter((port) => port > 0);
  const savePorts = () => {
    // Leaving the field unchanged saves nothing. The order counts: "80, 5432" differs from a
    // stored [5432, 80].
    if (readPorts().join() !== reach.ports.join()) void save({ ports: readPorts() });
  };
  // Sees the latest draft and reach when the section unmounts. The effect below runs only once, so
  // calling savePorts from it directly would compare and save the text of the first render.
  const saveLast = useEffectEvent(savePorts);
  // Escape closes the sheet around it
  useEffect(() => () => saveLast(), []);
  return (
    <section
      aria-label={t("mcpConnections.reach.title", "可以访问")}
      className="flex flex-col gap-2 border-t border-line pt-3"
    >
      <div>
        <h3 className="font-semibold">{t("mcpConnections.reach.title", "可以访问")}</h3>
        <p className="text-sm text-muted">
          {t(
            "mcpConnections.reach.hint",
            "它的程序能上网，但看不到你的文件和这台电脑上的服务，除非在这里勾选。",
          )}
        </p>
      </div>
      {folders.length > 0 && (
        <div className="flex max-h-48 flex-col overflow-y-auto">
          {folders.map((folder) => (
            <Checkbox
              key={folder}
              // it works in its own folder anyway
              checked={reach.folders.includes(folder) || connection.cwd === folder}
              disabled={disabled || connection.cwd === folder}
              onCheckedChange={(isOn) =>
                void save({
                  folders: isOn
                    ? [...reach.folders, folder]
                    : reach.folders.filter((each) => each !== folder),
                })
              }
              className="min-h-7 items-center"
            >
              <OverflowTooltipText text={folder} className="font-mono text-sm" />
            </Checkbox>
          ))}
        </div>
      )}
      <Field
        label={t("mcpConnections.reach.ports", "本机端口")}
        hint={t("mcpConnections.reach.portsHint", "例如本机数据库的 5432")}
      >
        <Input
          inputMode="numeric"
          value={ports}
          disabled={disabled}
          onChange={({ target }) => setPorts(target.value)}
          onBlur={savePorts}
          onEnter={savePorts}
        />
      </Field>
    </section>
  );
}
