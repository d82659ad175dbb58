/*
 * Runs the Leads installer and the binding functions against a test database and reads the results
 * back from the tables. The tests cover a repeated install, the access that the installed agent
 * and digest have, and the order and uniqueness of bindings.
 */
import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { agents, getDb, playbooks } from '#main/db/index.ts';
import { evaluatePermission, getEntity } from '#main/tools/index.ts';
import { promptParamsOnUnattendedTrigger } from '#shared/schemas/playbookParam.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { deleteArtifact } from '../record/deleteArtifacts.ts';
import { bindApp, listAppBindings, unbindApp } from './appBindings.ts';
import { installLeadsApp } from './installLeadsApp.ts';

useTestDatabase();

/**
 * A label wins over the playbook's name. The result is null when a binding has no label and its
 * playbook does not exist.
 */
const appsOf = (artifactId: string) =>
  listAppBindings(artifactId).map(({ label, playbookName }) => label ?? playbookName);

test('a second install brings back what is missing and keeps what the owner changed', () => {
  const first = installLeadsApp(getDb(), 'w');
  getDb().update(playbooks).set({ name: 'Fill in' }).where(eq(playbooks.id, first.playbookIds.enrich)).run();
  // The ids come out equal because they derive from the workspace id, and the renamed playbook is
  // not written again.
  expect(installLeadsApp(getDb(), 'w')).toEqual({ ...first, alreadyInstalled: true });
  expect(installLeadsApp(getDb(), 'other').alreadyInstalled).toBe(false);

  deleteArtifact(first.artifactId);
  // `alreadyInstalled` depends on the sheet alone: with the sheet deleted it is false, although
  // the renamed playbook is still there and keeps its name below.
  expect(installLeadsApp(getDb(), 'w')).toEqual({ ...first, alreadyInstalled: false });
  expect(appsOf(first.artifactId)).toEqual(['Fill in', 'Draft follow-ups', 'Weekly pipeline digest']);
});

test('the agent may read its sheet, and the digest needs nobody once its schedule is on', () => {
  const { playbookIds } = installLeadsApp(getDb(), 'w');
  const { permissions } = getDb().select().from(agents).get()!;
  expect(evaluatePermission(getEntity.name, permissions, getEntity.permissionCategory).decision).toBe(
    'allow',
  );
  const { inputs, trigger } = getDb()
    .select()
    .from(playbooks)
    .where(eq(playbooks.id, playbookIds.digest))
    .get()!;
  // The digest is installed with its schedule off, so the test switches it on in a copy. An empty
  // list means that no input waits for a person.
  expect(promptParamsOnUnattendedTrigger(inputs!, { ...trigger!, enabled: true })).toEqual([]);
});

test('a pair is bound once, and equals are listed as they were made, also without their playbook', () => {
  const bind = (playbookId: string, label?: string, sortOrder?: number) =>
    bindApp({ workspaceId: 'w', artifactId: 'sheet', playbookId, label, sortOrder });
  const first = bind('z', 'First');
  bind('last', undefined, 1);
  bind('a', 'Second');
  // The second call for `z` gets the stored row back, so its label `Other` and its position 5 have
  // no effect.
  expect(bind('z', 'Other', 5)).toEqual(first);
  // `z` and `a` share the default position, so the order of creation decides, not the id. `last`
  // has position 1, no label and no playbook, hence the null at the end.
  expect(appsOf('sheet')).toEqual(['First', 'Second', null]);
  unbindApp(first.id);
  expect(appsOf('sheet')).toEqual(['Second', null]);
});
