/*
 * Checks that the list keeps loading older pages by itself while a label filter leaves it nearly
 * empty. The store starts with one conversation without the label and a cursor for older ones; no
 * scrolling takes place, so the pages can only come from the list's own effect.
 */
import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { IM } from "#protocol/api/im.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { conversationOf } from "../model/testing.ts";
import { useIMStore } from "../useIMStore.ts";
import { IMConversationList } from "./conversationList.tsx";

vi.mock("#src/realtime/imClient.ts", () => ({ subscribeChat: vi.fn(), unsubscribeChat: vi.fn() }));

test("conversations with the chosen label are found however far back they lie", async () => {
  const label = { id: "l", name: "Customers", color: "#888888" };
  const pageAt = (month: string, more = {}) => ({
    conversations: [
      conversationOf({ id: month, last_message_at: `2026-${month}-01T00:00:00.000Z`, ...more }),
    ],
    has_more: month !== "03",
    total_unread: 0,
  });
  // The first page has no match and says there is more; the label is on the second, so stopping
  // after one page would fail the test.
  const pages = [pageAt("04"), pageAt("03", { labels: [label] })];
  // Calls to other paths get an empty object and don't use up a page.
  vi.spyOn(apiService, "call").mockImplementation((async (path: unknown) =>
    path === IM.CONVERSATIONS ? pages.shift() : {}) as never);
  useOrganizationStore.setState({ selectedOrganization: { id: "o" } as never });
  useIMStore.setState({
    conversations: [conversationOf({ id: "05" })],
    olderConversations: { o: "2026-05-01T00:00:00.000Z" },
    activeLabelFilters: ["l"],
  });
  render(<IMConversationList organizationId="o" />);
  await vi.waitFor(() => expect(useIMStore.getState().conversations.map(({ id }) => id)).toContain("03"));
});
