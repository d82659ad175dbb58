/*
 * Takes the text of a skill file apart in three steps: find the two fences, read the lines between
 * them as YAML and check them against a schema, and keep the rest as the body. Each step throws
 * its own message, so a caller can pass on what is wrong.
 */
import { parse } from 'yaml';
import { z } from 'zod';

/**
 * Loose, so keys not named here are kept. Only `name` is required, and it may not be empty.
 */
const AnthropicSkillFrontmatterSchema = z.looseObject({
  name: z.string().min(1),
  description: z.string().default(''),
  slug: z.string().optional(),
  license: z.string().optional(),
  /** The author's own word, not one of Tavrin's categories. */
  category: z.string().optional(),
});

interface SkillMd {
  frontmatter: z.infer<typeof AnthropicSkillFrontmatterSchema>;
  /** Markdown. */
  body: string;
}

const isFence = (line: string | undefined): boolean => line?.trim() === '---';

/** Splits a skill's file into what it says about itself and its instructions. Fails with a message for the owner. */
export function parseSkillMd(text: string): SkillMd {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/);
  if (!isFence(lines[0])) throw new Error('SKILL.md is missing its YAML frontmatter fence');
  const end = lines.findIndex((line, at) => at > 0 && isFence(line));
  if (end === -1) throw new Error('SKILL.md frontmatter block is unterminated');

  const checked = AnthropicSkillFrontmatterSchema.safeParse(readMapping(lines.slice(1, end).join('\n')));
  if (!checked.success) throw new Error(z.prettifyError(checked.error));
  const body = lines
    .slice(end + 1)
    .join('\n')
    .replace(/^\n+/, '')
    .trimEnd();
  return { frontmatter: checked.data, body };
}

function readMapping(yaml: string): object {
  let value: unknown;
  try {
    value = parse(yaml);
  } catch (err) {
    throw new Error(`Invalid YAML frontmatter: ${err instanceof Error ? err.message : String(err)}`, {
      cause: err,
    });
  }
  // An empty block parses to null and a YAML list to an array, whose type is also 'object'; hence
  // the separate checks.
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('SKILL.md frontmatter is empty or not a mapping');
  }
  return value;
}
