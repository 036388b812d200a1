import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { mayChangeReaders, ReadersQuestion } from "./readersQuestion.tsx";

const DRIVE = null;
const space = (id: string, type: string) => ({ id, name: id.toUpperCase(), type }) as SpaceRecord;
const spaces = [space("launch", "team_space"), space("board", "team_space"), space("work", "workspace")];

test.each([
  { from: [DRIVE], to: "work", asks: null },
  { from: ["launch"], to: "launch", asks: null },
  { from: [DRIVE, "launch"], to: "launch", asks: "移到「LAUNCH」？「LAUNCH」的所有成员都将能看到。" },
  { from: ["launch"], to: DRIVE, asks: "移出项目？「LAUNCH」的其他成员将无法再打开。" },
  {
    from: ["launch"],
    to: "board",
    asks: "移到「BOARD」？「BOARD」的所有成员都将能看到。「LAUNCH」的其他成员将无法再打开。",
  },
])("whoever moves something from $from to $to hears first who reads it then", async ({ from, to, asks }) => {
  useSpaceStore.setState({ spaces });
  render(<ReadersQuestion />);
  const isMoved = mayChangeReaders(from, to);
  if (asks === null) return expect(await isMoved).toBe(true);
  const dialog = await screen.findByRole("dialog");
  expect(dialog.textContent).toContain(asks);
  await userEvent.click(screen.getByText("移动"));
  expect(await isMoved).toBe(true);
});
