import type { ModelRequest, Part } from './modelStandIns.ts';

const openings = [
  'Good question.',
  'I had a look at this.',
  'Here is where things stand.',
  'That is quickly sorted.',
];

const bodies = [
  `There are three steps:

1. **Collect** what is already there, so that nothing is done twice.
2. **Sort** it by what it costs you to wait.
3. **Settle** the first one today. The others can follow this week.`,
  `Two things stand out. The first is on track and needs nothing from you. The second is waiting for an answer, and a short reminder would be enough to get it moving.`,
  `| What | When | Who |
| --- | --- | --- |
| First draft | Today | Me |
| Your changes | Tomorrow | You |
| Final version | Friday | Me |`,
];

const closing =
  'I am a stand-in for an AI provider: this answer was made up on this computer, and nothing was sent anywhere.';

function pick(list: string[], seed: number): string {
  return list[seed % list.length] ?? '';
}

/** A plausible answer to any chat, word by word and the same for the same question. */
export function answerFriendly({ prompt }: ModelRequest): Part[] {
  const seed = Buffer.from(prompt).reduce((sum, byte) => sum + byte, 0);
  const subject = prompt.trim().split(/\s+/).slice(0, 12).join(' ');
  const text = `${pick(openings, seed)} You wrote: “${subject}”.\n\n${pick(bodies, seed)}\n\n${closing}`;
  const words = text.match(/\s*\S+/g) ?? [];
  return [{ pause: 300 }, ...words.flatMap((word): Part[] => [word, { pause: 20 }])];
}
