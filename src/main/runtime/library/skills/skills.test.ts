/*
 * Tests how skills are stored, changed and drafted, against a test database and scripted model
 * replies. The cases go through the public functions and read instructions back through
 * projectSkillInstructions, so they do not depend on the exact JSON of a stored document.
 */
import { expect, it } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { draftSkill } from './draftSkill.ts';
import { projectSkillInstructions } from './skillInstructions.ts';
import { createSkillRow, listSkills, updateSkill } from './skills.ts';

useTestDatabase();
const { models } = useModelStandIns();

it('stores instructions as a document and reads any form of them', () => {
  const skill = createSkillRow({ workspaceId: 'w', name: 'writing-offers', instructions: 'Be **brief**.' });
  expect(skill).toMatchObject({ instructionsFormat: 'blocknote', usageCount: 0, category: 'general' });
  // Holds only because one timestamp is taken for both columns.
  expect(skill.createdAt).toBe(skill.lastModified);
  expect(projectSkillInstructions(skill.instructions)).toBe('Be brief.');
  // Instructions that are already a stored document must pass through unchanged, or each copy
  // would wrap them again.
  expect(createSkillRow({ ...skill, name: 'copy' }).instructions).toBe(skill.instructions);

  const empty = createSkillRow({ workspaceId: 'w', name: 'empty' });
  expect(empty).toMatchObject({ instructions: '', instructionsFormat: 'markdown' });
  // Looks like a document, but a block's type is a number here. Its text must survive both storing
  // and reading.
  const broken = '{"schemaVersion":1,"blocks":[{"type":7}]}';
  const read = createSkillRow({ workspaceId: 'w', name: 'broken', instructions: broken });
  expect(projectSkillInstructions(read.instructions)).toContain('schemaVersion');
  for (const text of ['# Old *markdown*', broken]) expect(projectSkillInstructions(text)).toBe(text);
});

it('changes only what an update names', () => {
  const { id } = createSkillRow({ workspaceId: 'w', name: 'a', instructions: 'One', category: 'data' });
  updateSkill({ id, name: 'b' });
  // Names only the instructions, so the name from the update before and the category from the
  // creation must remain.
  const changed = updateSkill({ id, instructions: 'Two' });
  expect(changed).toMatchObject({ name: 'b', category: 'data', active: true });
  expect(projectSkillInstructions(listSkills('w')[0]?.instructions)).toBe('Two');
  expect(() => updateSkill({ id: 'none', name: 'c' })).toThrow('Skill not found');
});

it('designs a skill in two steps, the second knowing the first and the workspace', async () => {
  createSkillRow({ workspaceId: 'w', name: 'other' });
  const profile = {
    name: 'chasing-invoices',
    description: 'Reminds late payers.',
    category: 'communication',
  };
  // Replies are used in order: the profile first, then the instructions. The profile leaves out
  // activationMode, which the expected event shows filled in.
  models.reply(JSON.stringify(profile));
  models.reply(JSON.stringify({ instructions: '## When to use' }));
  const events = await Array.fromAsync(draftSkill({ workspaceId: 'w', intent: 'Remind who pays late' }));
  expect(events).toEqual([
    { phase: 'generating-profile' },
    { phase: 'profile-ready', profile: { ...profile, activationMode: 'when_relevant' } },
    { phase: 'generating-instructions' },
    { phase: 'instructions-ready', instructions: '## When to use' },
  ]);
  // The second request must hold the intent and, after it, the profile; `[^]*` also spans line
  // breaks.
  expect(models.requests[1]?.prompt).toMatch(/Remind who pays late[^]*chasing-invoices/);
  // Still only "other": drafting has added no row.
  expect(listSkills('w')).toHaveLength(1);
});
