/** In characters; a name that fits a line of the playbook list. */
export const PROMOTED_PLAYBOOK_NAME_MAX_LEN = 80;

/** The end of a sentence (not the point of a version number), or the start of a numbered list. */
const SENTENCE_END = /[.!?](?=\s|$)|^[^\S\n]*\d+\.\s/m;

export function firstSentenceFromGoal(raw: string | null | undefined): string {
  if (!raw) return '';
  const end = raw.search(SENTENCE_END);
  const sentence = end === -1 ? '' : raw.slice(0, end).trim();
  return sentence || raw.split(/\r?\n/, 1)[0]?.trim() || raw.trim();
}

/** A short name for a playbook, taken from the owner's own words. */
export function inferShortPlaybookTitle(
  fullGoal: string,
  maxLen: number = PROMOTED_PLAYBOOK_NAME_MAX_LEN,
): string {
  const goal = fullGoal.trim();
  if (!goal) return 'Untitled playbook';
  const title = firstSentenceFromGoal(goal) || goal;
  if (title.length <= maxLen) return title;
  // A cut through an emoji would leave half a character.
  return title
    .slice(0, maxLen)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd();
}

interface AuthoringIntent {
  raw: string;
  objective: string;
  playbookDisplayTitle?: string | undefined;
}

export const pickIntentDisplayGoal = ({ raw, objective }: AuthoringIntent): string => objective.trim() || raw;

/** The name that the owner gave a draft, or else the beginning of its goal. */
export const pickAuthoringPlaybookHeaderTitle = (intent: AuthoringIntent): string =>
  intent.playbookDisplayTitle?.trim() || inferShortPlaybookTitle(pickIntentDisplayGoal(intent));
