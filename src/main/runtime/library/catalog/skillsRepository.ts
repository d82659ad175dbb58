/**
 * The public repository that skills are fetched from. Files come from one host only, and from one commit, so that
 * what was looked at is what gets installed.
 */

const DEFAULT_ADDRESS = 'https://raw.githubusercontent.com';

/** "owner/repo". */
export const SKILLS_REPO = 'anthropics/skills';

/** Where the raw files of public repositories lie. */
export const rawFilesAddress = (): string =>
  (process.env.TAVRIN_SKILLS_URL?.trim() || DEFAULT_ADDRESS).replace(/\/+$/, '');

/** The commit whose skills are offered; none while nobody has named one. */
export function skillsRevision(): string | undefined {
  const revision = process.env.TAVRIN_SKILLS_REVISION?.trim().toLowerCase() ?? '';
  return /^[\da-f]{40}$/.test(revision) ? revision : undefined;
}
