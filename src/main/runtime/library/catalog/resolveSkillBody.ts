import { TRPCError as ProcedureError } from '@trpc/server';
import { parse } from 'yaml';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import type { SkillCatalogEntry } from '#shared/schemas/skillCatalog.ts';
import { buildRawUrl, fetchErrorMessage, fetchSkillMd } from './fetchSkillMd.ts';

const log = createLogger('skill-catalog');

export interface SkillBody {
  /** Markdown. */
  body: string;
  /** Null, as is the revision, for what comes with Tavrin. */
  sourceUrl: string | null;
  sourceRevision: string | null;
}

/** An entry's instructions, fetched unless they come with Tavrin. Fails with a message for the owner. */
export async function resolveSkillBody(entry: SkillCatalogEntry): Promise<SkillBody> {
  if (entry.tier === 'unsupported') {
    throw refusal(entry.unsupportedReason ?? 'This skill can’t run in Tavrin and isn’t installable.');
  }
  if (entry.instructions) return { body: entry.instructions, sourceUrl: null, sourceRevision: null };
  const { repo, path, sourceRevision } = entry;
  if (!repo || !path || !sourceRevision) {
    throw new ProcedureError({
      code: 'INTERNAL_SERVER_ERROR',
      message: 'Catalog entry is missing fetch coordinates.',
    });
  }
  const file = { repo, path, sourceRevision };
  const fetched = await fetchSkillMd(file);
  if (!fetched.ok) {
    log.warn(`install fetch failed for ${entry.id}: ${fetched.reason}`);
    throw refusal(fetchErrorMessage(fetched));
  }
  try {
    return { body: parseSkillMd(fetched.text).body, sourceUrl: buildRawUrl(file), sourceRevision };
  } catch (err) {
    throw refusal(`Could not parse this skill: ${err instanceof Error ? err.message : String(err)}`, err);
  }
}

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
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('SKILL.md frontmatter is empty or not a mapping');
  }
  return value;
}

const refusal = (message: string, cause?: unknown): ProcedureError =>
  new ProcedureError({ code: 'BAD_REQUEST', message, cause });
