import { expect, test } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getSqlite } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { createConnection, listConnections } from '../../setup/ownerConnections.ts';
import { sealStoredConfigs } from '../../setup/sealStoredConfigs.ts';
import { exportConfig } from '../../transfer/exportConfig.ts';
import { localServer, useTestBridge } from '../bridge.fixture.ts';
import { logConnectionEvent } from '../callLog.ts';
import { fillConnectionConfig, readConnectionConfig, sealConnectionConfig } from '../connectionConfig.ts';
import { addConnection } from '../connectionRows.fixture.ts';

useTestBridge();

const KEY = 'Zq7hX2mK9vLw4Tn8';
const web = (url: string): ConnectionConfig => ({ transport: 'http', url, headers: {} });
const create = (config: ConnectionConfig) =>
  createConnection({ name: 'a', type: 'a', description: '', status: 'disconnected', config });
const inTheOpen = () =>
  getSqlite().serialize().toString('latin1') +
  JSON.stringify([listConnections(), exportConfig(), exportConfig({ format: 'tavrin' })]);

test.each<[ConnectionConfig, string]>([
  [web(`https://a.example/mcp?x=1&apiKey=${KEY}`), KEY],
  [web('https://a.example/mcp?token=opensesame'), 'opensesame'],
  [web(`https://a.example/s/${KEY}/mcp`), KEY],
  [web(`https://a.example/mcp?${KEY}`), KEY],
  [web(`https://a.example/mcp#${KEY}==`), KEY],
  [web(`https://${KEY}@a.example/mcp`), KEY],
  [
    { transport: 'remote', url: 'https://a.example/0b9d6c1e-7f3a-4c2d-9e8f-5a6b7c8d9e0f/sse' },
    '5a6b7c8d9e0f',
  ],
  [localServer(['postgresql://ann:opensesame@db.example:5432/shop']), 'opensesame'],
  [localServer(['--db=mysql://ann:open/ses@me#1@db.example/shop']), 'open/ses'],
  [localServer(['jdbc:sqlserver://db.example;user=ann;password=opensesame']), 'opensesame'],
  [localServer(['Server=db;User Id=ann;Password=opensesame']), 'opensesame'],
  [localServer(['--api-key', 'opensesame']), 'opensesame'],
  [localServer(['--password', '-opensesame']), 'opensesame'],
  [localServer(['--accessToken=opensesame']), 'opensesame'],
  [localServer(['-e', 'GITHUB_PAT=opensesame']), 'opensesame'],
  [localServer(['--header', 'Authorization: Bearer opensesame']), 'opensesame'],
  [localServer(['--config', '{"key":"opensesame"}']), 'opensesame'],
  [localServer(['-u', 'ann:opensesame']), 'opensesame'],
  [localServer(['ann:opensesame@db.example:5432/shop']), 'opensesame'],
  [localServer(['--db=scott/opensesame@db.example']), 'opensesame'],
  [{ ...localServer([]), command: 'npx -y server --api-key opensesame' }, 'opensesame'],
  [{ ...localServer([]), command: `API_KEY=${KEY} server` }, KEY],
  [localServer(['server', KEY]), KEY],
  [localServer(['server', `${KEY}=`]), KEY],
])('the key in %j lies in the vault only, in a new row and in an old one', (config, key) => {
  const { id } = create(config);
  expect(inTheOpen()).not.toContain(key);

  addConnection('old', config, { lastErrorMessage: `Refused: ${JSON.stringify(config)}` });
  logConnectionEvent('old', 'call', 1, `Refused: ${JSON.stringify(config)}`);
  expect(JSON.stringify([listConnections().map((row) => row.config), exportConfig()])).not.toContain(key);
  sealStoredConfigs();
  expect(inTheOpen()).not.toContain(key);
  // What the window is shown leads back to the same keys.
  expect(listConnections().map((row) => fillConnectionConfig(row.id, row.config))).toEqual([config, config]);
  expect([readConnectionConfig(id), readConnectionConfig('old')]).toEqual([config, config]);
  expect(exportConfig({ format: 'tavrin', withSecrets: true }).json).toContain(key);
});

test.each([
  web('https://a.example:8443/v1/mcp?transport=sse'),
  localServer([
    '-y',
    '@acme/s3-server@1.2.3',
    '/home/ann/Q3 2024',
    '--port',
    '8080',
    '--no-auth',
    'C:\\Data',
  ]),
  { ...localServer(['acme/server@latest']), command: 'C:\\Program Files (x86)\\Acme 3rd\\run.exe' },
  localServer(['run', '-i', '--rm', '-e', 'GITHUB_TOKEN', 'ghcr.io/github/github-mcp-server']),
])('the settings in %j stay readable', (config) => {
  expect(create(config).config).toEqual(config);
});

test('a key follows its reference when the owner moves it, and a locked keychain loses nothing', () => {
  const { id, config } = create(localServer(['--token', 'first', '--key', 'second']));
  const [, first = '', , second = ''] = config.transport === 'stdio' ? config.args : [];
  addConnection('old', localServer([KEY]));
  const unlock = provide(keychain, testKeychain({ isAvailable: false }));
  sealStoredConfigs();
  expect(() => sealConnectionConfig(id, config)).toThrow('encryption is not available');
  unlock();
  expect(readConnectionConfig('old')).toEqual(localServer([KEY]));

  const moved = sealConnectionConfig(id, localServer(['--key', second, '--pin', 'third', '--token', first]));
  getSqlite().prepare('update connections set config = ? where id = ?').run(JSON.stringify(moved), id);
  expect(readConnectionConfig(id)).toEqual(
    localServer(['--key', 'second', '--pin', 'third', '--token', 'first']),
  );
});
