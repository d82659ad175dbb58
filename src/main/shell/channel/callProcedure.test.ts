/*
 * Checks the order in which calls run when their groups are loaded lazily. Three mutations are
 * asked for in one go: the first group loads late, the second fails to load and the third is there
 * from the start.
 */
import { initTRPC, lazy } from '@trpc/server';
import { expect, it } from 'vitest';
import { callProcedure, type Request } from './callProcedure.ts';

const { router, procedure } = initTRPC.create();

it('keeps calls in their order while a group loads, and goes on when one cannot be loaded', async () => {
  const called: string[] = [];
  const group = (name: string) => router({ save: procedure.mutation(() => void called.push(name)) });
  const loading = Promise.withResolvers<ReturnType<typeof group>>();
  const groups = router({
    late: lazy(() => loading.promise),
    broken: lazy<ReturnType<typeof group>>(() => Promise.reject(new Error('Missing'))),
    early: group('early'),
  });
  const calls = Promise.allSettled(
    ['late', 'broken', 'early'].map((name) =>
      callProcedure(groups, {
        type: 'mutation',
        path: [name, 'save'],
        dottedPath: `${name}.save`,
      } as Request),
    ),
  );
  // Lets the loop turn once while `late` is still pending. An `early` call that did not wait would
  // be in the list by now.
  await new Promise(setImmediate);
  loading.resolve(group('late'));

  expect((await calls).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(called).toEqual(['late', 'early']);
});
