import { projectSkillInstructions } from '../../library/skills/skillInstructions.ts';

/** A stored text as it reads, whether it is kept as a block document or as markdown. */
export const storedText = projectSkillInstructions;

/** One line of a text, for a list. */
export const excerpt = (text: string, length: number): string =>
  text
    .slice(0, length)
    .replaceAll(/\s*\n\s*/g, ' ')
    .trim();
