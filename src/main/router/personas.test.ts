/*
 * Checks the persona procedures through a direct caller on a test database: partial updates,
 * trimming, and the defaults for values that are unset or unusable.
 */
import { expect, it } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { personaProcedures } from './personas.ts';
import { router } from './procedure.ts';

useTestDatabase();
const settings = router(personaProcedures).createCaller({});

it('keeps how the owner appears, field by field', async () => {
  expect(await settings.getUserProfile()).toEqual({ name: '', avatar: '' });
  await settings.setUserProfile({ name: ' Ada ', avatar: '🦉' });
  // The name is left out here, so it must survive, while the empty avatar must replace the owl.
  await settings.setUserProfile({ avatar: '' });
  expect(await settings.getUserProfile()).toEqual({ name: 'Ada', avatar: '' });
});

it('gives the assistant a name and a way to answer when the owner has chosen none', async () => {
  // A length outside the schema's choices, stored past the procedures, must read as 'standard' and
  // not fail the query.
  upsertSetting('default', 'assistant_output_length', 'endless');
  const unchosen = { name: 'AI Assistant', avatar: '', writingStyle: '', outputLength: 'standard' };
  expect(await settings.getAssistantPersona()).toEqual(unchosen);
  await settings.setAssistantPersona({ name: 'Pim', outputLength: 'concise' });
  expect(await settings.getAssistantPersona()).toEqual({ ...unchosen, name: 'Pim', outputLength: 'concise' });
});
