import { keywordScore } from '#main/lib/index.ts';

/** Names are matched against what the owner says, not against what was pasted below it. */
const MATCHED_CHARS = 4000;
const ENOUGH = 0.5;

/** Scores a name by the share of its words that stand in the message; undefined when they are too few. */
export function nameMatcher(message: string): (name: string) => number | undefined {
  const texts = [message.slice(0, MATCHED_CHARS)];
  return (name) => {
    const score = keywordScore(name.replaceAll(/[-_]/g, ' '), texts);
    return score > ENOUGH ? score : undefined;
  };
}

/** The scores of those whose names match. */
export function matchNames(
  message: string,
  things: readonly { id: string; name: string }[],
): Map<string, number> {
  const match = nameMatcher(message);
  return new Map(
    things.flatMap(({ id, name }) => {
      const score = match(name);
      return score === undefined ? [] : [[id, score] as const];
    }),
  );
}
