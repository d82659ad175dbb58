import { expect, it } from 'vitest';
import { SchemaMismatchError } from '#main/models/index.ts';
import { procedure, ProcedureError, router } from '#main/router/procedure.ts';
import { buildError } from './buildError.ts';
import { isTechnicalError } from './isTechnicalError.ts';
import { PLAIN_MESSAGE } from './ownerMessage.ts';
import { resolvePath } from './callProcedure.ts';
import { safeSerialize } from './safeSerialize.ts';

const locked = Object.assign(new Error('database is locked'), { code: 'SQLITE_BUSY' });
const missing = Object.assign(new Error("ENOENT: no such file, open '/home/ada/x'"), { code: 'ENOENT' });
const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
const unusable = new SchemaMismatchError('it holds no valid JSON.');
class SqliteError extends Error {}

it.each([
  [locked, true],
  [missing, true],
  [new SqliteError('by the name of its class'), true],
  [Object.assign(new Error('by its name'), { name: 'SqliteError' }), true],
  [Object.assign(new Error('a number'), { code: 5 }), false],
  [Object.assign(new Error('one capital'), { code: 'Ex' }), false],
  [new Error('The room is closed.'), false],
  ['text', false],
  [null, false],
])('%o is technical: %s', (err, technical) => {
  expect(isTechnicalError(err)).toBe(technical);
});

/** What the router makes of a failure that a procedure raises. */
async function raise(failure: unknown): Promise<unknown> {
  const group = router({
    fail: procedure.query(() => {
      throw failure;
    }),
  });
  const fail = resolvePath(group._def.record, 'fail');
  return fail?.({
    ctx: {},
    getRawInput: async () => undefined,
    path: 'fail',
    type: 'query',
    signal: undefined,
    batchIndex: 0,
  }).catch((err: unknown) => err);
}

it.each([
  ['a database failure', locked, PLAIN_MESSAGE],
  ['a system failure', missing, PLAIN_MESSAGE],
  ['a full disk', new Error(full.message, { cause: full }), expect.stringContaining('Free some space')],
  ['a database failure passed on by another', new Error(locked.message, { cause: locked }), PLAIN_MESSAGE],
  [
    'its own sentence before technical words',
    new Error(`Could not save the room: ${locked.message}`, { cause: locked }),
    'Could not save the room.',
  ],
  [
    "a model's answer in no usable form",
    new Error(unusable.message, { cause: unusable }),
    "The model's answer could not be used. Try again.",
  ],
  ['a failure without words', new Error(''), PLAIN_MESSAGE],
  ['an ordinary failure', new Error('The room is closed.', { cause: 'not sent' }), 'The room is closed.'],
])('%s reaches the window in plain words and without a cause', async (_name, failure, message) => {
  const data = { code: 'INTERNAL_SERVER_ERROR', httpStatus: 500, path: 'a.b' };
  for (const err of [failure, await raise(failure)]) {
    expect(buildError(err, 'a.b')).toEqual({ message, code: -32603, data });
  }
});

it('keeps what a procedure error says and brings its cause without the technical part', () => {
  const cause = Object.assign(new Error('Changed meanwhile', { cause: locked }), {
    revision: 7,
    socket: new Map(),
    retry: () => {},
  });
  const err = new ProcedureError({ code: 'CONFLICT', message: 'Someone else changed this.', cause });
  expect(buildError(err, 'rooms.update')).toEqual({
    message: 'Someone else changed this.',
    code: -32009,
    data: {
      code: 'CONFLICT',
      httpStatus: 409,
      path: 'rooms.update',
      cause: { name: 'Error', message: 'Changed meanwhile', revision: 7 },
    },
  });
  const technical = new ProcedureError({ code: 'NOT_FOUND', message: 'No such room.', cause: locked });
  expect(buildError(technical, 'x')).toEqual({
    message: 'No such room.',
    code: -32004,
    data: { code: 'NOT_FOUND', httpStatus: 404, path: 'x' },
  });
});

it('copies only what a message can carry', () => {
  const loop: Record<string, unknown> = {
    big: 2n ** 64n,
    at: new Date(0),
    none: undefined,
    list: [1, () => {}, NaN],
  };
  loop.self = loop;
  const copy = safeSerialize(loop);
  expect(copy).toEqual({
    big: '18446744073709551616',
    at: '1970-01-01T00:00:00.000Z',
    list: [1, null, null],
  });
  expect(JSON.parse(JSON.stringify(copy))).toEqual(copy);
});
