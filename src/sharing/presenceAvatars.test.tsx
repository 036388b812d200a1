/*
 * Renders PresenceAvatars three times with changing props and checks which faces and buttons
 * appear.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { type Participant, PresenceAvatars } from "./presenceAvatars.tsx";

const self = { id: "me", name: "Ada" };
/**
 * Ben twice, and Ada who is also self: five entries make four participants. The nameless agent
 * gets the fallback name.
 */
const peers: Participant[] = [
  { id: "b", name: "Ben" },
  { id: "b", name: "Ben" },
  { id: "me", name: "Ada" },
  { id: "run", name: "", type: "agent" },
  { id: "c", name: "Cleo" },
];
const titles = () => [...document.querySelectorAll("[title]")].map((face) => face.getAttribute("title"));

test("shows each person once, and the rest behind one button", () => {
  const { rerender } = render(<PresenceAvatars peers={peers} self={self} isOnline />);
  // Four exceed the default three places, so two faces show and two are counted as hidden.
  expect(titles()).toEqual(["Ben", "未知用户"]);
  expect(screen.getByText("4 人在线")).toBeTruthy();
  expect(screen.getByRole("button", { name: "还有 2 人在线，展开全部" })).toBeTruthy();

  rerender(<PresenceAvatars peers={peers.slice(0, 2)} self={self} isOnline />);
  expect(titles()).toEqual(["Ben", "你"]);
  expect(screen.getByRole("button", { name: "2 人在线" })).toBeTruthy();

  // Offline, nothing is rendered.
  rerender(<PresenceAvatars peers={peers} self={self} isOnline={false} />);
  expect(titles()).toEqual([]);
});
