import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { addPreset } from "#src/chat/runtime/addPreset.ts";
import { changeComposer, composerContent, useComposerStore } from "#src/chat/runtime/composerState.ts";
import {
  createExpertPreset,
  buildExpertSessionPresetBlock,
  expertIn,
  registerExperts,
} from "#src/chat/runtime/experts.ts";
import { registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { type SendTurn, submitComposerMessage } from "../send/submitComposerMessage.ts";
import ComposerPresetCard from "../presets/presetCard.tsx";
import ExpertSwitch from "./expertSwitch.tsx";
import KidsAppRow from "./kidsAppRow.tsx";

const SCOPE = "draft:w";
const expertWith = (id: string, skillKey = `platform:${id}`) => ({
  id,
  name: id.toUpperCase(),
  tags: ["School"],
  summary: "",
  skillKey,
  starter: "Explain fractions",
});
const prepare = vi.fn(async () => undefined);

beforeEach(async () => {
  localStorage.clear();
  useComposerStore.setState({ byScope: {} });
  await i18n.changeLanguage("en-US");
  await loadTexts(["context", "composerPreset"]);
  useAgentStore.setState({ selectedAgent: { id: "g", name: "Pellor" } as never });
  registerExperts({
    list: () => [expertWith("maths"), expertWith("owl", "platform:kids/owl")],
    prepare,
  });
  prepare.mockReset();
});

const show = () =>
  render(
    <TooltipProvider>
      <KidsAppRow scopeKey={SCOPE} sessionId={null} spaceId="w" />
      <ComposerPresetCard scopeKey={SCOPE} />
      <ExpertSwitch scopeKey={SCOPE} sessionId={null} spaceId="w" />
    </TooltipProvider>,
  );
const choose = async (name: RegExp) => {
  await userEvent.click(screen.getByRole("combobox", { name: "Experts" }));
  await userEvent.click(await screen.findByRole("option", { name }));
};

test("an expert takes over with the next message, once the agent has the skill for it", async () => {
  show();
  prepare.mockRejectedValueOnce(new Error("No server here"));
  await choose(/MATHS/);
  await waitFor(() =>
    expect(prepare).toHaveBeenCalledWith(expect.objectContaining({ id: "maths" }), {
      agentId: "g",
      spaceId: "w",
    }),
  );
  expect(composerContent(SCOPE).expert).toBeUndefined();
  // a message sent meanwhile would go without them
  changeComposer(SCOPE, { text: "What is half of a third?" });
  const sent: string[] = [];
  const send: SendTurn = async ({ message }) => {
    sent.push(message);
    return { accepted: true };
  };
  prepare.mockImplementationOnce(async () => void (await submitComposerMessage(SCOPE, null, send)));
  await choose(/MATHS/);
  await waitFor(() => expect(composerContent(SCOPE).expert).toMatchObject({ id: "maths" }));
  expect(sent).toHaveLength(0);
  await choose(/No expert/);
  // nobody had come yet, and nobody needs to leave
  expect(composerContent(SCOPE).expert).toBeUndefined();
});

test("the last word on who works holds", () => {
  const message = (id: string | null) => ({
    id: "m",
    role: "user" as const,
    created_at: "",
    content_blocks_json: [buildExpertSessionPresetBlock({ id, name: "MATHS", skillKey: "" })],
  });
  expect(expertIn([message("maths"), message("owl")])?.id).toBe("owl");
  expect(expertIn([message("maths"), message(null)])?.id).toBeNull();
  useChatStore.setState({ messagesBySessionId: {} });
});

test("a child begins with a companion, and fills in what they want to do", async () => {
  changeComposer(SCOPE, { text: "" });
  show();
  expect(screen.queryByRole("button", { name: "OWL" })).toBeNull();
  await userEvent.click(screen.getByRole("combobox", { name: "Experts" }));
  await userEvent.click(await screen.findByRole("switch"));
  await userEvent.keyboard("{Escape}");
  prepare.mockRejectedValueOnce(new Error("No server here"));
  await userEvent.click(await screen.findByRole("button", { name: "OWL" }));
  // without its skill it would know none of the rules for children
  expect(composerContent(SCOPE).expert ?? composerContent(SCOPE).preset).toBeUndefined();
  await userEvent.click(await screen.findByRole("button", { name: "OWL" }));
  await waitFor(() =>
    expect(composerContent(SCOPE)).toMatchObject({
      expert: { id: "owl", skillKey: "platform:kids/owl" },
      preset: { presetId: "expert.kid.owl", state: { request: "Explain fractions" } },
    }),
  );
  expect(await screen.findByText(/Be OWL and do this with me/)).toBeTruthy();
});

test("what was written into an expert's form stays when another one takes over", async () => {
  registerComposerPreset(createExpertPreset(expertWith("physics")));
  addPreset(SCOPE, { presetId: "expert.teacher.physics", initialState: { request: "Why is it dark?" } });
  changeComposer(SCOPE, { text: "Hello" });
  show();
  await choose(/MATHS/);
  await waitFor(() => expect(composerContent(SCOPE).preset).toBeUndefined());
  expect(composerContent(SCOPE).text).toMatch(/^Hello\n\nWhy is it dark\?/);
});
