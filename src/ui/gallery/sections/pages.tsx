/*
 * Shows how a settings page is put together: a heading with subtitle and action, a list card, and
 * a plain card below it. All of it is fixed sample data without state or handlers.
 */
import { UserPlus } from "lucide-react";
import { Badge } from "../../badge.tsx";
import { Button } from "../../button.tsx";
import { Card, ListCard, Page } from "../../page.tsx";
import { Example } from "../example.tsx";

export const title = "Settings pages";

/**
 * The member names double as React keys, so they must differ. The counts in the subtitle and
 * beside the list are written out by hand and have to follow the array.
 */
export default function Pages() {
  return (
    <Example name="Heading, list, frame">
      <div className="w-full max-w-xl">
        <Page
          title="Mitglieder"
          subtitle="Produktentwicklung und Kundenbetreuung · 2 Mitglieder"
          actions={
            <Button variant="primary" icon={<UserPlus size={14} />}>
              Einladen
            </Button>
          }
        >
          <ListCard title="成员" aside="共 2 位">
            {["王小明", "Ada Lovelace"].map((name) => (
              <li key={name} className="flex items-center gap-2 px-4 py-2.5">
                {name} <Badge>Editor</Badge>
              </li>
            ))}
          </ListCard>
          <Card className="px-4 py-3 text-muted">Anything that belongs together</Card>
        </Page>
      </div>
    </Example>
  );
}
