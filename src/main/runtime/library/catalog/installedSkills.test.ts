/*
 * Exercises installing and updating through the real functions, with a test database and a
 * loopback host in place of the network. A test sets what the host serves, acts on workspace 'w',
 * and reads the outcome back through the catalog's state and the stored text. Several tests depend
 * on what happens between the start of a fetch and its end.
 */
import { eq } from 'drizzle-orm';
import { expect, it, vi } from 'vitest';
import { getDb, skills } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { projectSkillInstructions } from '../skills/skillInstructions.ts';
import { createSkillRow, listSkills, updateSkill } from '../skills/skills.ts';
import {
  installCatalogSkill,
  isLocallyEdited,
  listCatalogSkills,
  updateCatalogSkill,
} from './installedSkills.ts';
import { REVISION, useSkillsHost } from './skillsHost.fixture.ts';

useTestDatabase();
const host = useSkillsHost();

const ENTRY = 'anthropic/internal-comms';
const state = (entryId = ENTRY) => listCatalogSkills('w').find(({ id }) => id === entryId);
const text = () => projectSkillInstructions(listSkills('w')[0]?.instructions);

function serve(body: string): void {
  host.answer = (_request, response) => response.end(`---\nname: internal-comms\n---\n${body}\n`);
}

it('installs a skill of a pinned commit, and moves it on when the pin has moved', async () => {
  serve('Write **short** updates.');
  // Neither call awaits anything before its fetch, so both find no installed skill at first. The
  // later one finds the row on its second look and returns the same id.
  const [{ skillId, ...result }, twice] = await Promise.all([
    installCatalogSkill(ENTRY, 'w'),
    installCatalogSkill(ENTRY, 'w'),
  ]);
  expect(result).toEqual({ alreadyInstalled: false, guidanceOnly: false, tier: 'guidance' });
  expect(twice).toMatchObject({ skillId, alreadyInstalled: true });
  expect(state()).toMatchObject({ installedSkillId: skillId, updateAvailable: false });

  const next = 'b'.repeat(40);
  vi.stubEnv('TAVRIN_SKILLS_REVISION', next);
  expect(state()).toMatchObject({ installedRevision: REVISION, updateAvailable: true });
  // The words are the same without the bold marks, so this is no local edit and the update below
  // passes without force.
  updateSkill({ id: skillId, instructions: 'Write short updates.' });
  serve('Write weekly updates.');
  expect(await updateCatalogSkill(ENTRY, 'w', false)).toEqual({ skillId, guidanceOnly: false });
  expect([state()?.updateAvailable, text()]).toEqual([false, 'Write weekly updates.']);
  expect(listSkills('w')).toMatchObject([
    { sourceRevision: next, sourceUrl: expect.stringContaining(next) as string },
  ]);
});

it('overwrites the owner’s own words only when told to, also those written while it fetches', async () => {
  serve('From the catalog.');
  const { skillId } = await installCatalogSkill(ENTRY, 'w');
  // Not awaited on purpose: the call runs up to its fetch and passes the first check, then the
  // edit lands, and the second check has to catch it.
  const updating = updateCatalogSkill(ENTRY, 'w', false);
  updateSkill({ id: skillId, instructions: 'My own.' });
  await expect(updating).rejects.toMatchObject({ code: 'CONFLICT' });
  await expect(updateCatalogSkill(ENTRY, 'w', false)).rejects.toMatchObject({ code: 'CONFLICT' });
  expect(text()).toBe('My own.');
  await updateCatalogSkill(ENTRY, 'w', true);
  expect(text()).toBe('From the catalog.');
  await expect(updateCatalogSkill(ENTRY, 'other', true)).rejects.toThrow('This skill is not installed.');
});

it('installs what comes with Tavrin without the network', async () => {
  for (const { id, instructions } of listCatalogSkills('w').filter(({ source }) => source === 'tavrin')) {
    const { skillId } = await installCatalogSkill(id, 'w');
    const skill = getDb().select().from(skills).where(eq(skills.id, skillId)).get()!;
    expect(skill).toMatchObject({
      sourceUrl: null,
      sourceRevision: null,
      instructionsOriginal: instructions,
    });
    expect(isLocallyEdited(skill)).toBe(false);
  }
  // An entry added with the source 'tavrin' raises this number.
  expect(listSkills('w')).toHaveLength(15);
  expect(host.paths).toEqual([]);
});

// One case for each way to be refused: an unknown id, an entry of a kind that cannot run, and a
// fetched file that does not parse. Only the last one needs the host's answer.
it.each([
  ['nowhere/none', 'NOT_FOUND', 'Catalog entry nowhere/none not found'],
  ['anthropic/webapp-testing', 'BAD_REQUEST', /Tavrin does not run/],
  [ENTRY, 'BAD_REQUEST', 'Could not parse this skill: SKILL.md is missing its YAML frontmatter fence'],
])('refuses to install %s when it cannot', async (entryId, code, message) => {
  host.answer = (_request, response) => response.end('# No frontmatter');
  // The catch turns the rejection into a value, so code and message can both be checked. Had the
  // install succeeded, its result would have no such code and the test would fail.
  const error: unknown = await installCatalogSkill(entryId, 'w').catch((err: unknown) => err);
  expect(error).toMatchObject({ code });
  expect(() => {
    throw error;
  }).toThrow(message);
  expect(listSkills('w')).toEqual([]);
});

it('takes a skill without its first text for edited once it was changed', () => {
  const skill = createSkillRow({ workspaceId: 'w', name: 'a' });
  // With no first text to compare, only the two timestamps speak: equal after creation, different
  // once 'later' is put in.
  expect(isLocallyEdited(skill)).toBe(false);
  expect(isLocallyEdited({ ...skill, lastModified: 'later' })).toBe(true);
});
