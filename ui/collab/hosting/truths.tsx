/*
 * Holds the short statements that a person reads before accepting an invitation or reopening a
 * room, and draws either list. The lists are plain data, so the wording can change without
 * touching the component, but their order also decides how each item looks.
 */
import { Side } from "../vodeziz-eviz-card.tsx";

export type Truth = readonly [headline: string, detail: string];

export const ACCEPTANCE_TRUTHS: readonly Truth[] = [
  [
    "The owner’s copy is the canon",
    "You propose changes. They reach the world only when its owner accepts them.",
  ],
  ["The others will see your name", "Members see your display name and username, and what you propose."],
  [
    "Nothing is downloaded or uploaded",
    "You work in a copy of the world’s folder, which its owner gives you. Your own worlds stay private.",
  ],
  ["You can leave at any time", "What you have sent by then stays with the owner."],
];

export const REOPENING_TRUTHS: readonly Truth[] = [
  ["It is the same room", "You are its owner, and every change that was sent to you is still there."],
  ["Nobody comes back by themselves", "Everyone was removed when you stopped. Invite those you want back."],
  ["Old invitations stay dead", "Their codes and links will not work again."],
  ["Nothing is uploaded", "Your world stays on your disk, as it is."],
];

/** What a step means, to be read before it is taken. */
export function Truths({
  truths,
  "data-testid": testId,
}: {
  /**
   * Headlines serve as React keys, so they must differ within one list. The side alternates by
   * place: items 0 and 2 are drawn as local, 1 and 3 as host.
   */
  truths: readonly Truth[];
  "data-testid": string;
}) {
  return (
    <ul className="wr-truths" data-testid={testId}>
      {truths.map(([headline, detail], place) => (
        <li key={headline}>
          <Side side={place % 2 === 0 ? "local" : "host"} name={headline} />
          <p className="hvk-note">{detail}</p>
        </li>
      ))}
    </ul>
  );
}
