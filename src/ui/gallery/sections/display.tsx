/*
 * Shows tabs, a segmented control, a table and progress indicators with fixed sample data. Only
 * the segmented control and the sort direction are held in state here; the tabs start from a
 * default value and look after themselves.
 */
import { useState } from "react";
import { ProgressBar, Spinner } from "../../progress.tsx";
import { SegmentedControl } from "../../segmented.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../table.tsx";
import { Tab, TabList, TabPanel, Tabs } from "../../tabs.tsx";
import { Example } from "../example.tsx";

export const title = "Tabs, tables, progress";

/**
 * The "off" tab has no panel, which is fine as long as it stays disabled. The last progress bar is
 * given no value, unlike the bars at 35 and 92, and so shows the state in which the progress is
 * unknown.
 */
export default function Display() {
  // Has to equal the value of one of the options, here "list" or "board", for a segment to be the
  // chosen one.
  const [view, setView] = useState("list");
  // Drives the header's sort mark alone. The two rows are written out in a fixed order, so a click
  // on Name flips the mark from ascending to descending and leaves the rows where they are.
  const [descending, setDescending] = useState(false);
  return (
    <>
      <Example name="Tabs">
        <Tabs defaultValue="members" className="w-96">
          <TabList>
            <Tab value="members" badge="12">
              成员
            </Tab>
            <Tab value="invitations">Einladungen</Tab>
            <Tab value="off" disabled>
              Disabled
            </Tab>
          </TabList>
          <TabPanel value="members" className="py-3">
            Members
          </TabPanel>
          <TabPanel value="invitations" className="py-3">
            Invitations
          </TabPanel>
        </Tabs>
        <SegmentedControl
          aria-label="View"
          value={view}
          onValueChange={setView}
          options={[
            { value: "list", label: "列表" },
            { value: "board", label: "Tafel" },
            { value: "off", label: "Disabled", disabled: true },
          ]}
        />
      </Example>
      <Example name="Table">
        <Table>
          <TableHead>
            <TableRow>
              <TableHeader
                sort={descending ? "descending" : "ascending"}
                onSort={() => setDescending(!descending)}
              >
                Name
              </TableHeader>
              <TableHeader>Role</TableHeader>
              <TableHeader numeric>Size</TableHeader>
            </TableRow>
          </TableHead>
          <TableBody>
            <TableRow>
              <TableCell>王小明</TableCell>
              <TableCell>所有者</TableCell>
              <TableCell numeric>1,024</TableCell>
            </TableRow>
            <TableRow selected>
              <TableCell>Annegret Müller-Lüdenscheidt</TableCell>
              <TableCell>Bearbeiterin</TableCell>
              <TableCell numeric>7</TableCell>
            </TableRow>
          </TableBody>
        </Table>
      </Example>
      <Example name="Progress">
        <div className="flex w-64 flex-col gap-3">
          <ProgressBar value={35} label="Upload" />
          <ProgressBar value={92} tone="danger" label="Storage" />
          <ProgressBar label="Waiting" />
        </div>
        <Spinner label="Loading" />
        <Spinner size={24} className="text-muted" />
      </Example>
    </>
  );
}
