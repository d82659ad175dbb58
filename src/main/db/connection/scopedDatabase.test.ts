/*
 * Checks which database the settings reach inside and outside of `runWithScopedDatabase`. Settings
 * are written and read without naming a connection, so the values show which one was current at
 * that moment. The process's own database stands beside the others that the tests create.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { createTestDatabase, useTestDatabase } from '#tests/support/testDatabase.ts';
import { getAppSetting, setAppSetting } from '../settings/appSettings.ts';
import { runWithScopedDatabase } from './scopedDatabase.ts';

useTestDatabase();

const always = () => {};

/**
 * `write` is not tied to this connection: it writes to whichever database is current when it is
 * called.
 */
function otherDatabase(name: string) {
  const connection = createTestDatabase();
  onTestFinished(() => void connection.sqlite.close());
  return { connection, write: () => setAppSetting('name', name) };
}

/**
 * Waiting a turn lets the other operations run in between, so the read shows whether the scope
 * outlasts an `await`.
 */
async function nameAfterAWhile(): Promise<string | null> {
  await setImmediate();
  return getAppSetting('name');
}

it('gives each of several interleaved operations its own database', async () => {
  setAppSetting('name', 'process');
  const names = ['a', 'b'].map((name) => {
    const { connection, write } = otherDatabase(name);
    return runWithScopedDatabase(connection, always, async () => {
      write();
      return nameAfterAWhile();
    });
  });
  expect(await Promise.all([...names, nameAfterAWhile()])).toEqual(['a', 'b', 'process']);
});

it('nests operations on one database only', async () => {
  const { connection } = otherDatabase('a');
  const { connection: another, write } = otherDatabase('b');
  await runWithScopedDatabase(connection, always, async () => {
    await runWithScopedDatabase(connection, always, () => setAppSetting('name', 'inner'));
    expect(getAppSetting('name')).toBe('inner');
    // The refusal comes before `write` is called, which is why `b` still has no name below.
    await expect(runWithScopedDatabase(another, always, write)).rejects.toThrow(
      'Cannot nest operations from different project databases',
    );
  });
  expect(await runWithScopedDatabase(another, always, nameAfterAWhile)).toBeNull();
});

it('lets nothing reach the database once the operation must stop', async () => {
  const { connection } = otherDatabase('a');
  let current = true;
  const assertCurrent = () => {
    if (!current) throw new Error('The project was closed');
  };
  // The operation runs to its first `await` before this returns, so the flag changes ahead of the
  // read.
  const operation = runWithScopedDatabase(connection, assertCurrent, nameAfterAWhile);
  current = false;
  await expect(operation).rejects.toThrow('The project was closed');
});
