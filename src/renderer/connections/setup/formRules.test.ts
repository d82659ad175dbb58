/*
 * Table-driven checks of the pure rules behind the setup form and the tool settings, without
 * rendering anything. One table turns typed field values into the payload that is sent, one takes
 * a stored config into the form's shape and back, and one walks approval modes from stored
 * settings to stored settings.
 */
import { expect, test } from 'vitest';
import type { SetupField } from '#shared/integrationTemplate.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { readChoices, toStored, withMode } from '../tools/toolChoices.ts';
import { CUSTOM_TEMPLATE, toCustomConfig, toCustomServer, type CustomServer } from './customServer.ts';
import { buildFieldPayload, fieldsOf, initialFieldValues } from './fieldValues.ts';

const template = {
  credentialFields: [{ key: 'region', label: 'Region', defaultValue: 'eu' }],
  configFields: [
    { key: 'live', label: 'Live', type: 'toggle', defaultValue: 'true' },
    { key: 'hosts', label: 'Hosts' },
  ] satisfies SetupField[],
};

// The third column is the list of touched keys. Undefined stands for an add, where defaults are
// sent; an array, even an empty one, stands for an edit.
test.each([
  ['an add sends defaults and no empty setting', { hosts: ' ' }, undefined, { region: 'eu', live: 'true' }],
  ['no blank is sent around a key', { region: ' us ' }, undefined, { region: 'us', live: 'true' }],
  ['an edit overwrites nothing with a default', {}, [], {}],
  ['an edit sends what was touched', { live: 'false' }, ['live', 'region'], { region: 'eu', live: 'false' }],
  [
    'an edit clears what was emptied',
    { hosts: '', region: '' },
    ['hosts', 'region'],
    { hosts: '', region: '' },
  ],
])('%s', (_, typed, touched, payload) => {
  const values = { ...initialFieldValues(fieldsOf(template)), ...typed };
  // `[]` is truthy, so it becomes an empty Set and the payload is `{}`, while undefined passes
  // through as it is.
  expect(buildFieldPayload(template, values, touched && new Set(touched))).toEqual(payload);
});

const env = { TOKEN: '{{stored}}' };
/**
 * The space inside the path and the empty last argument are deliberate: splitting on spaces alone
 * would break the first and lose the second.
 */
const local: ConnectionConfig = { transport: 'stdio', command: 'node', args: ['/My Files/a.js', ''], env };
const web: ConnectionConfig = { transport: 'http', url: 'https://a.example', headers: env };
const remote: ConnectionConfig = { transport: 'remote', url: 'https://a.example', oauthClientId: 'mine' };

test.each<[ConnectionConfig, Partial<CustomServer>, object]>([
  [local, {}, {}],
  [local, { args: ' -v  /My Files/a.js  b c ' }, { args: ['-v', '/My Files/a.js', 'b', 'c'] }],
  [local, { args: '', env: [] }, { args: [], env: {} }],
  [local, { env: [{ name: 'TOKEN', value: 'new', stored: env.TOKEN }] }, { env: { TOKEN: 'new' } }],
  [web, { url: 'https://a.example/v2' }, { url: 'https://a.example/v2' }],
  [remote, {}, {}],
])('editing %j with %j changes only that', (config, edit, change) => {
  const server = { ...toCustomServer(CUSTOM_TEMPLATE, config), ...edit };
  // Spreading the change over the whole config also catches fields lost on the way, such as
  // `oauthClientId`.
  expect(toCustomConfig(server, config)).toEqual({ ...config, ...change });
});

test.each([
  [['gone'], ['custom'], ['gone']],
  [['read'], ['all'], ['*']],
  [['read'], ['none'], null],
  [['read'], ['none', 'custom'], []],
  [null, ['all', 'custom'], ['read', 'send']],
] as const)('approvals %j switched to %j are stored as %j', (stored, modes, expected) => {
  let choices = readChoices({ disabledTools: ['gone'], autoApprovalTools: stored && [...stored] });
  // The `*` among the tool names is there because it is also the stored form of "all": going from
  // all to custom must yield `read` and `send` without it.
  for (const mode of modes) choices = withMode(choices, mode, ['read', 'send', '*']);
  expect(toStored(choices)).toEqual({ disabledTools: ['gone'], autoApprovalTools: expected });
});
