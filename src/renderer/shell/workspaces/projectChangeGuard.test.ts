/*
 * Checks that workspace changes are guarded, exclusive and recoverable. The guard and its flags
 * live at module level, so a test has to unregister its guards or they would reach the next one.
 */
import { expect, test } from 'vitest';
import { changeProject, isProjectChangeConfirmed, registerProjectChangeGuard } from './projectChangeGuard.ts';

test('a switch runs once, after the newest guard agreed', async () => {
  const seen: unknown[] = [];
  // Held open by hand to keep the first change waiting at its guard.
  const asked = Promise.withResolvers<boolean>();
  const unregisterOld = registerProjectChangeGuard(() => false);
  const unregister = registerProjectChangeGuard(() => asked.promise);
  // Taking back the older guard must not remove the newer one that replaced it.
  unregisterOld();
  const switching = changeProject(() => void seen.push('first', isProjectChangeConfirmed()));
  // Dropped, not queued: it returns at once while the first still waits.
  await changeProject(() => void seen.push('second'));
  expect([seen, isProjectChangeConfirmed()]).toEqual([[], false]);
  asked.resolve(true);
  await switching;
  expect([seen, isProjectChangeConfirmed()]).toEqual([['first', true], false]);
  unregister();
});

test('a declined or failed switch leaves the way free for the next', async () => {
  const unregister = registerProjectChangeGuard(() => false);
  await changeProject(() => expect.fail('The guard had declined'));
  unregister();
  // No guard is left, so the action itself fails, and its error must reach the caller.
  const broken = changeProject(() => Promise.reject(new Error('Project not found')));
  await expect(broken).rejects.toThrow('Project not found');
  let done = false;
  await changeProject(() => void (done = true));
  expect([done, isProjectChangeConfirmed()]).toEqual([true, false]);
});
