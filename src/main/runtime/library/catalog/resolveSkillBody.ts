import { ServiceError } from '#main/lib/index.ts';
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
    throw new ServiceError('INTERNAL_SERVER_ERROR', 'Catalog entry is missing fetch coordinates.');
  }
  const file = { repo, path, sourceRevision };
  const fetched = await fetchSkillMd(file);
  if (!fetched.ok) {
    log.warn(`install fetch failed for ${entry.id}: ${fetched.reason}`);
    throw refusal(fetchErrorMessage(fetched));
  }
  // Few owners install one, so nobody else loads a reader of YAML.
  const { parseSkillMd } = await import('./parseSkillMd.ts');
  try {
    return { body: parseSkillMd(fetched.text).body, sourceUrl: buildRawUrl(file), sourceRevision };
  } catch (err) {
    throw refusal(`Could not parse this skill: ${err instanceof Error ? err.message : String(err)}`, err);
  }
}

const refusal = (message: string, cause?: unknown): ServiceError =>
  new ServiceError('BAD_REQUEST', message, { cause });
